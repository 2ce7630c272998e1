// What a described practice software can do on this workstation, by the skills that the engine has learned for it.
import type { SyncFacet, SyncManifest, SyncRung } from "../../../shared/records/syncManifest.ts";
import {
  defaultSkillLibraryRoot,
  probeCapabilitySkillDetail,
  type SkillCapabilityDetail,
} from "../../engine/home/skillProbe.ts";
import type { UniversalPmsDescriptor, UniversalPmsRung } from "./descriptors.ts";

interface FacetVerdict {
  capability: SkillCapabilityDetail["capability"];
  /** The engine can do it without a skill, while a person watches. */
  attendedKnowledge: boolean;
  skillTrust: SkillCapabilityDetail["trust"];
  /** It has gone well often enough to run with nobody there. */
  proven: boolean;
}

/** As the library stands at this moment. */
export function facetVerdict(pms: UniversalPmsDescriptor, facet: SyncFacet): FacetVerdict {
  const rungs = (pms.facets[facet] ?? []).map((rung) => ({ ...rung, skill: skillOf(pms, rung) }));
  const has = (capability: string) => rungs.some(({ skill }) => skill.capability === capability);
  const isAvailable = has("available") || rungs.some((rung) => rung.availableWithoutSkill);
  return {
    capability: isAvailable ? "available" : has("verifiable") ? "verifiable" : "absent",
    attendedKnowledge: rungs.some((rung) => rung.attendedWithoutSkill),
    skillTrust: rungs.find(({ skill }) => skill.trust)?.skill.trust,
    proven: rungs.some(({ skill }) => isProven(skill)),
  };
}

export function buildManifest(pms: UniversalPmsDescriptor): SyncManifest {
  const { adapterId, displayName, identityGate, dentalDialect } = pms;
  const ladders = Object.entries(pms.facets).map(([facet, rungs]) => [facet, rungs.map((rung) => offer(pms, rung))]);
  const facets = Object.fromEntries(ladders);
  return { adapterId, displayName, identityGate, facets, ...(dentalDialect && { dentalDialect }) };
}

function offer(pms: UniversalPmsDescriptor, rung: UniversalPmsRung): SyncRung {
  const { skillTask: _, availableWithoutSkill, attendedWithoutSkill, ...described } = rung;
  const skill = skillOf(pms, rung);
  const isLearned = attendedWithoutSkill ? isProven(skill) : skill.capability === "available";
  const attendedRunnable = availableWithoutSkill || attendedWithoutSkill || skill.capability !== "absent";
  return {
    ...described,
    available: availableWithoutSkill || isLearned,
    ...(attendedRunnable && { attendedRunnable }),
    ...(skill.trust && { skillTrust: skill.trust }),
    ...(skill.provenAt && { provenAt: skill.provenAt }),
  };
}

function skillOf({ pmsId }: UniversalPmsDescriptor, { skillTask }: UniversalPmsRung): SkillCapabilityDetail {
  return probeCapabilitySkillDetail(defaultSkillLibraryRoot(), pmsId, skillTask);
}

function isProven({ capability, trust }: SkillCapabilityDetail): boolean {
  return capability === "available" && trust === "trusted";
}
