/** Two screens to stand over: a bright day view full of small print, and a dark radiograph. Both as busy as real ones. */
export const grounds = { light: svg(dayView()), dark: svg(radiograph()) };

function svg(content: string): string {
  const text = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1600 900" preserveAspectRatio="xMidYMid slice">${content}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(text)}`;
}

function dayView(): string {
  const colours = ["#bfe3f5", "#f9d9a0", "#d8efc2", "#f5c1c1", "#e2d4f7", "#fff6b0"];
  const visits = Array.from({ length: 60 }, (_, index) => {
    const [x, y] = [110 + (index % 6) * 245, 60 + Math.floor(index / 6) * 84];
    const height = 40 + ((index * 37) % 40);
    const words = `font-family="sans-serif" font-size="13" fill="#222"`;
    return `<rect x="${x}" y="${y}" width="238" height="${height}" fill="${colours[(index * 5) % 6]}" stroke="#8a8a8a"/>
      <text x="${x + 6}" y="${y + 16}" ${words}>Visit ${1000 + index * 7} · Room ${index % 4}</text>
      <text x="${x + 6}" y="${y + 32}" ${words}>Prophylaxis, exam, 2 BW</text>`;
  });
  const hours = Array.from(
    { length: 10 },
    (_, row) => `<text x="30" y="${80 + row * 84}" font-size="18">${row + 8}:00</text>`,
  );
  return `<rect width="1600" height="900" fill="#fff"/><rect width="1600" height="44" fill="#dfe6ee"/>${visits.join("")}${hours.join("")}`;
}

function radiograph(): string {
  const teeth = Array.from({ length: 16 }, (_, index) => {
    const x = 130 + index * 90;
    const y = 330 + Math.abs(index - 7.5) ** 2 * 2;
    return `<rect x="${x}" y="${y}" width="64" height="190" rx="30" fill="#c9cdd1" opacity="0.75"/>
      <rect x="${x + 22}" y="${y + 30}" width="18" height="130" rx="9" fill="#3a3d40" opacity="0.7"/>`;
  });
  return `<filter id="soft"><feGaussianBlur stdDeviation="9"/></filter>
    <filter id="grain"><feTurbulence baseFrequency="0.7" numOctaves="2"/><feColorMatrix type="saturate" values="0"/></filter>
    <rect width="1600" height="900" fill="#07090b"/>
    <g filter="url(#soft)"><ellipse cx="800" cy="470" rx="760" ry="300" fill="#4a4e52"/>${teeth.join("")}</g>
    <rect width="1600" height="900" filter="url(#grain)" opacity="0.16"/>`;
}
