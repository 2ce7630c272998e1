/**
 * What differs between the maker's builds. A release build replaces the hosts and the agreement's text; as they stand
 * here they belong to nobody, and development runs against the practice.
 */
export const buildSettings = {
  /** The web app lives on this domain and its subdomains; the marketing host is not part of it. */
  webAppDomain: "corvane.example",
  marketingHosts: ["corvane.example", "www.corvane.example"],
  productionOrigin: "https://app.corvane.example",
  stagingOrigin: "https://staging.corvane.example",
  /** Where an unpackaged build finds the web app unless TARNEL_TARGET_URL names another place. */
  developmentOrigin: "http://localhost:4319",
  /** Relays the engine's model calls for packaged production builds. */
  engineLaneOrigin: "https://engine.corvane.example",

  agreement: {
    version: "2026-12",
    text: [
      "Corvane Tarnel works beside your practice software on this computer. When someone in your clinic asks for it, it reads patients and appointments, and writes the notes and charts that they approve.",
      "While it works on screen it moves the mouse and types for you. You can stop it at any time with the button on its card or with the Esc key. Check what it wrote, as you would check a colleague's work.",
      "To solve problems it keeps recordings of its own work on this computer. They can hold patient data, and you can switch them off in the settings.",
      "By accepting, you confirm that you may agree to this for your clinic.",
    ].join("\n\n"),
  },
};
