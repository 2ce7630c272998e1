import { expect, it } from "vitest";
import { buildConditionMap } from "./conditionMap.ts";
import type { Condition, ResolveContext } from "./fittingCodes.ts";

/** Chooses from a practice's list in short: how each code is drawn, its number if it is standard, its description. */
function choose(list: string, condition: Condition, context?: ResolveContext): string | null {
  const codes = list.split(", ").map((code, codeNum) => {
    const [, paintType, procCode = "", descript = ""] = /^(\d+) (?:(D?\d{4,5}\S*) )?(.*)/.exec(code) ?? [];
    return { codeNum, procCode, descript, abbrDesc: "", procCat: 0, treatArea: 2, paintType: Number(paintType) };
  });
  const found = buildConditionMap(codes).resolve(condition, context);
  return found && `${found.descript} by ${found.confidence}`;
}

it.each<[Condition, ResolveContext, string, string | null]>([
  ["crown", {}, "7 PFM crown, 8 Cap", "Cap by paint-type"],
  ["crown", {}, "0 Crown, 7 Pfm", "Pfm by keyword"],
  ["crown", {}, "0 Crown", null],
  ["crown", {}, "8 Prefab crown, 7 Crown", "Crown by keyword"],
  ["crown", {}, "8 Prefab crown, 4 Core and post for crown", "Prefab crown by paint-type"],
  [
    "crown",
    { jaw: "upper" },
    "8 Abut supp crown, 8 Lower crown, 8 Crown upper/lower",
    "Crown upper/lower by paint-type",
  ],
  [
    "crown",
    { isOnImplant: true },
    "8 Mesostructure implant supp, 8 Crown implant supp",
    "Crown implant supp by paint-type",
  ],
  ["crown", {}, "8 Crown prov, 8 Transfer coping, 8 Crown", "Crown by paint-type"],
  ["rct", {}, "3 Open & drain molars, 3 Canal", "Canal by paint-type"],
  ["rct", {}, "3 Canal (incl. pulpectomy) molar, 3 Canal", "Canal (incl. pulpectomy) molar by paint-type"],
  ["rct", {}, "3 Retreat molar, 3 Molar", "Molar by paint-type"],
  ["rct", {}, "3 Premolar, 3 Retreat molar", "Retreat molar by paint-type"],
  ["rct", { isPremolar: true }, "3 Molar, 3 Bicuspid", "Bicuspid by paint-type"],
  ["rct", { isAnterior: true }, "3 Molar", null],
  ["rct", {}, "3 Pre-molars, 3 Prémolaires, 3 Pulpotomy perm molars, 3 Canal", "Canal by paint-type"],
  ["amalgam", { surfaceCount: 3 }, "5 Amalgam 4 surf, 5 Amalgam 2surf", "Amalgam 2surf by paint-type"],
  ["amalgam", { surfaceCount: 5 }, "5 Amalgam 1 surf, 5 Amalgam 4 surf", "Amalgam 4 surf by paint-type"],
  ["amalgam", { surfaceCount: 0 }, "5 Watch, 5 Amalgam two surfaces", "Amalgam two surfaces by paint-type"],
  ["amalgam", { surfaceCount: 1 }, "5 Amalgam Two-Surface, 5 Amalgam one surf", "Amalgam one surf by paint-type"],
  ["amalgam", { surfaceCount: 5 }, "5 Amalgam 4+ surf, 5 Amalgam 5 surf", "Amalgam 5 surf by paint-type"],
  ["amalgam", {}, "5 Amalgam prim, 5 Amalgam primary or permanent", "Amalgam primary or permanent by paint-type"],
  ["amalgam", { surfaceCount: 5, jaw: "lower" }, "5 Amal, 5 Amal 5 surf or max", "Amal 5 surf or max by paint-type"],
  ["amalgam", { surfaceCount: 5, jaw: "lower" }, "5 Amal, 5 Amal max 5 surf", "Amal max 5 surf by paint-type"],
  ["sealant", {}, "13 Prev resin restoration, 13 Sealant", "Sealant by paint-type"],
  ["composite", { isAnterior: true }, "6 Resin post 1 surf, 6 Resin 1 surf", "Resin 1 surf by paint-type"],
  ["composite", { isAnterior: true }, "6 Posterior, 6 Anterior", "Anterior by paint-type"],
  ["composite", { isAnterior: true, surfaceCount: 2 }, "6 Resin 1 surf, 6 Resin 2 surf", "Resin 2 surf by paint-type"],
  ["watch-tooth", {}, "5 Amalgam, 5 Watch", "Watch by paint-type"],
  ["bridge-pontic", {}, "10 Retainer, 10 Bridge", "Bridge by keyword"],
  ["bridge-retainer", {}, "10 Pontique, 10 Pilier", "Pilier by keyword"],
  ["prosthesis-lower", {}, "12 Complete max, 12 Complete mand", "Complete mand by keyword"],
  ["prosthesis-lower", {}, "12 Upper, 12 Mandibular", "Mandibular by paint-type"],
  ["prosthesis-lower", {}, "12 Upper denture, 12 Denture", "Denture by keyword"],
  ["prosthesis-lower", {}, "12 Upper denture", null],
  ["prosthesis-lower", {}, "12 Prothèse supérieure, 12 Prothèse inférieure", "Prothèse inférieure by keyword"],
  ["prosthesis-upper", { denture: "Partial" }, "12 Upper complete, 12 Upper partial", "Upper partial by paint-type"],
  ["implant", {}, "2 Crown on implant, 2 Implant abutment, 2 Endodontic implant, 2 Implants", "Implants by keyword"],
  ["implant", {}, "12 Prosthesis modification after implant, 8 Couronne sur implant, 2 Implant", "Implant by keyword"],
  ["inlay", {}, "4 Inlays removed, 4 Gold inlay", "Gold inlay by keyword"],
  ["crown", {}, "8 Crown, 0 D2740 Porcelain", "Porcelain by keyword"],
  ["crown", {}, "8 22311 Steel, 8 27211 Porcelain", "Porcelain by paint-type"],
  ["crown", {}, "8 21301 Core for crown, 8 D2799 Provisional crown, 8 22311 Steel", "Steel by paint-type"],
  ["crown", {}, "8 21301 Core for crown, 8 D2799 Provisional crown, 8 Recement crown", null],
  ["rct", { isAnterior: true }, "3 D3346 Canal again, 3 D3320 Bicuspid, 3 D3310 Canal", "Canal by paint-type"],
  ["amalgam", { surfaceCount: 3 }, "0 21113 Prim 3S, 0 21222 Molar 2S, 0 21223 Molar 3S", "Molar 3S by keyword"],
  ["composite", { surfaceCount: 5, jaw: "lower" }, "6 23224 4SC, 6 23225 (max) 5S", "(max) 5S by paint-type"],
  ["composite", { surfaceCount: 5 }, "6 23215 PermBicusp 5S, 6 23224 Molar 4S", "Molar 4S by paint-type"],
  ["crown", {}, "8 27111 Acrylic, 8 27201.1 Staff, 8 27201 Porcelain", "Porcelain by paint-type"],
  ["crown", { isAnterior: true }, "8 D2390 Resin crown, 8 D2710 Resin", "Resin by paint-type"],
  ["crown", { isAnterior: true }, "8 D2390 Resin crown", "Resin crown by paint-type"],
  ["crown", { isOnImplant: true }, "8 D2740 Porcelain, 0 D6083 Implant crown", "Implant crown by keyword"],
  [
    "composite",
    { surfaceCount: 2 },
    "6 23222 Unbonded 2S, 6 23321 Bonded 1S, 6 23322 Bonded 2S",
    "Bonded 2S by paint-type",
  ],
  [
    "amalgam",
    { surfaceCount: 3 },
    "5 Amalgame une surface, 5 Amalgame trois surfaces",
    "Amalgame trois surfaces by paint-type",
  ],
  ["bridge-pontic", {}, "9 D6210 Gold, 10 D6750 Crown, 10 D6240 Porcelain", "Porcelain by paint-type"],
  ["bridge-pontic", {}, "10 62104 Bar", null],
  ["bridge-retainer", { isOnImplant: true }, "12 67201 Ret, 12 67205 Ret Imp-Sup", "Ret Imp-Sup by keyword"],
  ["prosthesis-upper", { denture: "Complete" }, "12 51104 Liner, 12 53101 Part upper, 12 51102 Lower", null],
  ["implant", {}, "2 52721 Overdenture on implants, 0 79931 Root form", "Root form by keyword"],
])("%s %j among %j is %s", (condition, context, codes, expected) => {
  expect(choose(codes, condition, context)).toBe(expected);
});
