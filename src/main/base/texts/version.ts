import packageFile from "../../../../package.json" with { type: "json" };

export const TARNEL_VERSION: string = packageFile.version;
