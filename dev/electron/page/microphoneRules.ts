// This function runs inside a page, as text: it may use nothing but its parameters and the page's own globals.

/** Chromium's fake microphone opens for every page and is always there. This lets it be denied, and pulled out. */
export function ruleMicrophone(plugEvent: string): void {
  const devices = navigator.mediaDevices;
  if (!devices) return;
  const open = devices.getUserMedia.bind(devices);
  const tracks: MediaStreamTrack[] = [];
  let plugged = true;

  devices.getUserMedia = async (wanted) => {
    const { state } = await navigator.permissions.query({ name: "microphone" });
    if (state === "denied") throw new DOMException("Permission denied", "NotAllowedError");
    if (!plugged) throw new DOMException("Requested device not found", "NotFoundError");
    const stream = await open(wanted);
    tracks.push(...stream.getAudioTracks());
    return stream;
  };
  addEventListener(plugEvent, (event) => {
    plugged = (event as CustomEvent<boolean>).detail;
    if (plugged) return;
    for (const track of tracks.splice(0).filter(({ readyState }) => readyState === "live")) {
      track.stop();
      track.dispatchEvent(new Event("ended"));
    }
  });
}
