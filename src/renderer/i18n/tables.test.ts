/*
 * Checks each language table against the English one, and the English local-mode texts against
 * their normal forms, so that a missing key or placeholder fails here.
 */
import { describe, expect, it } from "vitest";
import { I18N } from "./tables.ts";

/**
 * Sorted, since word order differs between languages; duplicates stay: "{b} {a} {b}" gives a, b,
 * b.
 */
const placeholders = (text: string) => [...text.matchAll(/\{(\w+)\}/g)].map(([, name]) => name).sort();

describe("page text tables", () => {
  it.each(Object.entries(I18N))("%s has every text, with the placeholders of the English one", (_, table) => {
    const wrong = Object.entries(I18N.en).filter(([key, english]) => {
      const text = (table as Record<string, string>)[key];
      const names = placeholders(text ?? "");
      return (
        !text?.trim() ||
        names.join() !== placeholders(english).join() ||
        // Some callers fill the first occurrence only.
        new Set(names).size !== names.length
      );
    });
    expect(wrong.map(([key]) => key)).toEqual([]);
    expect(Object.keys(table).sort()).toEqual(Object.keys(I18N.en).sort());
  });

  it("has the same placeholders in each local-mode variant", () => {
    const en: Record<string, string> = I18N.en;
    const pairs = Object.keys(en).filter((key) => `${key}Local` in en);
    // The fixed count keeps the loop from passing on an empty list; adding or removing a pair
    // changes it.
    expect(pairs).toHaveLength(13);
    for (const key of pairs) expect(placeholders(en[`${key}Local`]!)).toEqual(placeholders(en[key]!));
  });
});
