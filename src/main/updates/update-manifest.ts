import type { PendingUpdate } from "../../shared/contract/index.ts";
import { compareSemver, parseSemver } from "../foundation/utils.ts";

interface UpdateManifest {
  releases: { version: string; notesByLang: Map<string, string> }[];
  latestVersion: string | null;
}

const XML_ENTITIES: Record<string, string> = { "&amp;": "&", "&lt;": "<", "&gt;": ">", "&quot;": '"' };

function extractNotesText(content: string): string {
  const text = content.trim();
  const opening = "<![CDATA[";
  if (text.startsWith(opening)) {
    const end = text.indexOf("]]>", opening.length);
    return end < 0 ? "" : text.slice(opening.length, end);
  }
  return unescapeXmlText(text);
}

function unescapeXmlText(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot);/g, (entity) => XML_ENTITIES[entity]!);
}

function parseNotes(body: string): Map<string, string> {
  const notes = new Map<string, string>();
  for (const [, lang, content] of body.matchAll(/<notes\s+lang\s*=\s*"([^"]*)"\s*>([\s\S]*?)<\/notes>/gi)) {
    notes.set(lang!.trim().toLowerCase(), extractNotesText(content!));
  }
  return notes;
}

/** Reads `updates.xml`; malformed entries are skipped. */
export function parseUpdateManifest(xml: string): UpdateManifest {
  // Comments in the manifest can contain example releases.
  const text = xml.replace(/<!--[\s\S]*?-->/g, "");
  const releases: UpdateManifest["releases"] = [];
  for (const [, attributes, body] of text.matchAll(/<release\b([^>]*)>([\s\S]*?)<\/release>/gi)) {
    const version = /\bversion\s*=\s*"([^"]*)"/i.exec(attributes!)?.[1]?.trim();
    if (version && parseSemver(version)) releases.push({ version, notesByLang: parseNotes(body!) });
  }
  const latestVersion = releases.length
    ? releases.reduce((best, release) => (isNewer(release.version, best.version) ? release : best)).version
    : parseLatestVersionFromXml(text);
  return { releases, latestVersion };
}

/** Older manifests hold one `version` element and nothing else. */
function parseLatestVersionFromXml(text: string): string | null {
  const version = /<version>\s*([^<\s]+)\s*<\/version>/i.exec(text)?.[1] ?? null;
  return parseSemver(version) ? version : null;
}

/** Builds the update notice for the page; null when the program is up to date. */
export function buildPendingUpdate(
  currentVersion: string,
  { latestVersion, releases }: UpdateManifest,
  language: string,
): PendingUpdate | null {
  if (!latestVersion || !isNewer(latestVersion, currentVersion)) return null;
  return {
    currentVersion,
    latestVersion,
    releases: releases
      .filter(({ version }) => isNewer(version, currentVersion))
      .sort((a, b) => compareSemver(parseSemver(b.version)!, parseSemver(a.version)!))
      .map(({ version, notesByLang }) => ({ version, notes: resolveReleaseNotes(notesByLang, language) })),
  };
}

function resolveReleaseNotes(notes: Map<string, string>, language: string): string {
  return notes.get(language.toLowerCase()) ?? notes.get("en") ?? notes.values().next().value ?? "";
}

function isNewer(version: string, than: string): boolean {
  const [a, b] = [parseSemver(version), parseSemver(than)];
  return a !== null && b !== null && compareSemver(a, b) > 0;
}
