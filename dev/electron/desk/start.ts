import { app } from "../App.ts";
import type { Browser } from "../chromium/browser.ts";
import { inWholeProgramTest } from "../inTest.ts";
import { openDesk } from "./server.ts";

// Imported before a program starts, this lets people and tests see its windows.

if (inWholeProgramTest) {
  // The program doesn't outlive its test, however that ends.
  process.once("disconnect", () => {
    app.quit();
    setTimeout(() => app.exit(), 5000);
  });
  process.channel?.unref();
}

// As Electron does: whoever ends the program from outside lets it finish what it must.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => app.quit());

app.once("started", async (browser: Browser) => {
  const desk = await openDesk(inWholeProgramTest ? 0 : undefined);
  // The practice's engine looks at the screen, and moves the pointer, through the desk.
  process.env.TARNEL_DESK = desk;
  if (inWholeProgramTest) process.send?.({ desk, devTools: browser.devTools });
  else console.error(`Tarnel's windows are at ${desk}, and as a picture at ${desk}/screen.png`);
});
