import { createHash, randomBytes } from "node:crypto";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { putSkill } from "../../../../dev/practice/engine/home.ts";
import { builtWith } from "../../../../test/support/builtWith.ts";
import { freshHome } from "../../../../test/support/freshHome.ts";
import { resolveSkillLibraryRoot } from "./dataHome.ts";
import { defaultSkillLibraryRoot, probeCapabilitySkillDetail, probeWriteSkillGate } from "./skillProbe.ts";
import { provisionSkillTrustRoot, trustedSignersPath } from "./trustRoot.ts";

const inHome = freshHome();

it("finds the skills beside the engine's cache", () => {
  expect(resolveSkillLibraryRoot({ CORVANE_CUA_HOME: "" })).toBe(join(homedir(), ".corvane-cua", "skill_library"));
  expect(resolveSkillLibraryRoot({ CORVANE_CUA_HOME: "/a", CORVANE_CACHE_DIR: "/x/cache" })).toBe("/x/skill_library");
});

describe("the trusted signers", () => {
  const [founder, registry] = [randomBytes(32), randomBytes(32)];
  const idOf = (key: Buffer) => createHash("sha256").update(key).digest("hex").slice(0, 16);
  const stored = () => readFileSync(trustedSignersPath(), "utf8");

  async function provision(found?: string): Promise<void> {
    builtWith({
      skillTrustAnchors: { "founder-omberly": founder.toString("hex"), "fleet-registry": registry.toString("hex") },
    });
    if (found) writeFileSync(trustedSignersPath(), found);
    await provisionSkillTrustRoot();
  }

  it("are no file in a build without keys, and both anchors in one with them", async () => {
    await provisionSkillTrustRoot();
    expect(existsSync(trustedSignersPath())).toBe(false);
    await provision();
    expect(JSON.parse(stored())).toMatchObject({
      schema: "trusted-signers/v1",
      signers: [
        { label: "founder-omberly", key_id: idOf(founder), public_key: founder.toString("hex") },
        { label: "fleet-registry" },
      ],
    });
  });

  it("keep what others wrote, with sorted keys", async () => {
    await provision(
      JSON.stringify({ signers: [null, { z: 1, public_key: founder.toString("base64") }], schema: "v9" }),
    );
    const added = {
      added_at: JSON.parse(stored()).signers[2].added_at,
      key_id: idOf(registry),
      label: "fleet-registry",
      public_key: registry.toString("hex"),
    };
    const signers = [null, { public_key: founder.toString("base64"), z: 1 }, added];
    expect(stored()).toBe(JSON.stringify({ schema: "v9", signers }, null, 2));
  });

  it.each([
    "[]",
    '{"signers": {}}',
    "{",
    JSON.stringify({ signers: [founder, registry].map((key) => ({ key_id: idOf(key).toUpperCase() })) }),
  ])("stay as they are: case %#", async (found) => {
    await provision(found);
    expect(stored()).toBe(found);
  });
});

describe("a skill", () => {
  const probe = (pms = "dentrix", task = "write_note") =>
    probeCapabilitySkillDetail(defaultSkillLibraryRoot(), pms, task);
  const gate = (pms: string, task: string) => probeWriteSkillGate(defaultSkillLibraryRoot(), pms, task);
  const file = (name: string) => inHome("skill_library", "dentrix", "write_note", name);
  const unreadable = { capability: "absent", absence: "unreadable" };

  it.each<[Record<string, unknown>, object]>([
    [
      { trust: "doc-draft", risk_class: "write", task_name: "\x01" },
      { capability: "verifiable", trust: "doc-draft" },
    ],
    [
      { trust: "trusted", needs_reverify: true },
      { capability: "verifiable", trust: "trusted" },
    ],
    [
      { trust: "live-verified", schema: undefined, risk_class: "read", task_name: " A\t\nnote" },
      { capability: "available", trust: "live-verified", riskClass: "read", taskName: "A note" },
    ],
    [{ trust: "trusted", schema: "skill/v2" }, unreadable],
    [{ trust: "good" }, unreadable],
  ])("%j", (skill, detail) => {
    putSkill(inHome(), "dentrix", "write_note", skill, 3);
    expect(probe()).toEqual(detail);
  });

  it("is proven since its file was written, and never taught only where the library says so", () => {
    putSkill(inHome(), "dentrix", "write_note", { trust: "trusted" }, 100);
    expect(probe().provenAt).toBe(statSync(file("v100.skill.json")).mtime.toISOString());
    expect([gate("dentrix", "write_note"), gate("dentrix", "chart_write"), gate("eaglesoft", "write_note")]).toEqual([
      "present",
      "none",
      "unknown",
    ]);
    expect(probe("dentrix", "../dentrix/write_note").capability).toBe("absent");
    for (const pointer of ["null", "7", "[]", "{", '{"version": "100"}', '{"version": 4}']) {
      writeFileSync(file("current.json"), pointer);
      expect(probe(), pointer).toEqual(unreadable);
    }
  });
});
