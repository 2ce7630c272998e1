/** The recipes that were verified on this workstation, one file each, for the web app to offer to other clinics. */

import { readdir, readFile, stat } from "node:fs/promises";
import type { ShareableRecipeMeta } from "../../../shared/channels/upkeep/fleet.ts";
import { parseJson } from "../../../shared/json.ts";
import { discardFiles, userDataPath } from "../../base/files/folders.ts";
import { writeWhole } from "../../base/files/wholeFile.ts";
import { messageOf } from "../../base/log.ts";
import { sha256 } from "../../base/texts/sha256.ts";
import { canonicalJson } from "../forms.ts";
import { RECIPE_ID_RE, type Recipe, validateRecipe } from "./recipe.ts";

/**
 * The limit counts files, valid or not, since `prune` goes by file names.
 */
const MAX_RECIPES = 500;
/**
 * `storedIds` knows a recipe by this ending, so files saved under another one would drop out of
 * the lists and of the pruning.
 */
const ENDING = ".recipe.json";

/**
 * `stored` and `duplicate` are never both true. When both are false, `detail` holds the error's
 * message. `contentSha256` belongs to the recipe that was offered, even when an earlier one with
 * the same fix is kept instead.
 */
export interface StoreRecipeResult {
  stored: boolean;
  duplicate: boolean;
  contentSha256: string;
  detail: string;
}

/** Takes what `validateRecipe` has answered. Never rejects. */
export async function storeRecipe(recipe: Recipe): Promise<StoreRecipeResult> {
  const unstored = { stored: false, duplicate: false, contentSha256: recipeContentSha256(recipe) };
  const identity = fixIdentityHash(recipe);
  try {
    // Compares the fix and not the id, so the same fix under a new id is a duplicate. Another fix
    // under a known id passes, and is written to the path which that id already has.
    const known = (await listStoredRecipes()).some((other) => fixIdentityHash(other) === identity);
    if (known) return { ...unstored, duplicate: true, detail: "recipe already stored" };
    writeWhole(recipePath(recipe.recipe_id), canonicalRecipeText(recipe));
    // Comes after the write so that the new file counts: when it is the 501st, the oldest goes.
    await prune();
    return { ...unstored, stored: true, detail: "stored" };
  } catch (error) {
    return { ...unstored, detail: messageOf(error) };
  }
}

export async function listShareableRecipes(): Promise<{ recipes: ShareableRecipeMeta[] }> {
  return { recipes: (await listStoredRecipes()).map(shareableMetaFor) };
}

export async function readRecipe(recipeId: string): Promise<{ recipeJson: string } | { error: string }> {
  const found = await readStoredRecipe(recipeId);
  return "error" in found ? found : { recipeJson: found.recipeJson };
}

/**
 * The text is built anew from the checked recipe, not copied from the file, so `contentSha256` is
 * the hash of exactly the `recipeJson` returned beside it.
 */
export async function readStoredRecipe(
  recipeId: string,
): Promise<{ recipeJson: string; contentSha256: string } | { error: string }> {
  // The id becomes part of a file name, so its form is checked before a path is built from it.
  if (!RECIPE_ID_RE.test(recipeId)) return { error: "invalid recipe id" };
  const found = await readRecipeFile(recipeId);
  if ("error" in found) return found;
  return { recipeJson: canonicalRecipeText(found), contentSha256: recipeContentSha256(found) };
}

/**
 * A file that fails to read, parse or validate is left out silently, so one bad file does not
 * spoil the list. It can't count as a duplicate in `storeRecipe` either.
 */
export async function listStoredRecipes(): Promise<Recipe[]> {
  const found = await Promise.all((await storedIds()).map(readRecipeFile));
  return found.flatMap((recipe) => ("error" in recipe ? [] : recipe));
}

export function shareableMetaFor(recipe: Recipe): ShareableRecipeMeta {
  return {
    recipeId: recipe.recipe_id,
    pmsId: recipe.pms_id,
    failureCode: recipe.failure_code,
    quirkSignature: recipe.quirk_signature,
    fixType: recipe.fix.type,
    contentSha256: recipeContentSha256(recipe),
  };
}

export function canonicalRecipeText(recipe: Recipe): string {
  return canonicalJson(recipe);
}

export function recipeContentSha256(recipe: Recipe): string {
  return sha256(canonicalRecipeText(recipe));
}

/** The same for two recipes that make the same fix, whoever wrote them and when. */
export function fixIdentityHash({ schema, pms_id, failure_code, pms_version, quirk_signature, fix }: Recipe): string {
  // `pms_version` is in, so the same fix for another version has another hash. `recipe_id` is out,
  // so a new id alone changes nothing.
  return sha256(canonicalJson({ schema, pms_id, failure_code, pms_version, quirk_signature, fix }));
}

async function readRecipeFile(id: string): Promise<Recipe | { error: string }> {
  const text = await readFile(recipePath(id), "utf8").catch(() => null);
  if (text === null) return { error: `recipe not found: ${id}` };
  const stored = parseJson(text);
  if (stored === undefined) return { error: `recipe file did not parse: ${id}` };
  const checked = validateRecipe(stored);
  return checked.ok ? checked.recipe : { error: `recipe file invalid: ${checked.error}` };
}

/** The oldest give way. */
async function prune(): Promise<void> {
  const paths = (await storedIds()).map(recipePath);
  if (paths.length <= MAX_RECIPES) return;
  // A file whose time can't be read counts as written at 0, which puts it among the first to go.
  const files = await Promise.all(
    paths.map(async (path) => ({ path, writtenAt: (await stat(path).catch(() => null))?.mtimeMs ?? 0 })),
  );
  files.sort((a, b) => a.writtenAt - b.writtenAt);
  // With 502 files, `slice(0, -500)` takes the first two, which the ascending sort has made the
  // oldest.
  discardFiles(...files.slice(0, -MAX_RECIPES).map(({ path }) => path));
}

async function storedIds(): Promise<string[]> {
  // A folder that is missing or can't be read counts as empty.
  const names = await readdir(userDataPath("fleet", "recipes")).catch(() => []);
  return names.filter((name) => name.endsWith(ENDING)).map((name) => name.slice(0, -ENDING.length));
}

function recipePath(id: string): string {
  return userDataPath("fleet", "recipes", id + ENDING);
}
