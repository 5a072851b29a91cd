// Removes credentials, e-mail addresses and the user's folder names from the support report. Logs can contain them in
// any encoding, so the rules err on the side of redacting too much.

export interface RedactionPath {
  value: string;
  /** Such as "<home>". */
  replacement: string;
}

const WORDS = "authorization|cookie|credential|password|secret|token";
const CREDENTIAL_WORD = new RegExp(WORDS, "i");
/**
 * A key that holds one of the words, from the word on: `token=`, `password: `, or the end of a quoted key such
 * as `Token":`. The second group is the key's closing quote with the backslashes of JSON inside JSON.
 */
const CREDENTIAL_KEY = new RegExp(
  String.raw`(${WORDS})(?:[^"'\\\r\n]{0,100}(\\*["'])\s*(?::|=>)|[\w.[\]-]{0,100}\s*(?:[=:]+>?|%(?:25)*3[AD]))\s*`,
  "gi",
);

// Every repetition that can start anywhere is bounded, so that a very long line cannot block the process.
const ADDRESS_CREDENTIALS = /(:(?:\\*\/){2})[^\s/\\?#"'<>]*@/g;
/** Credentials without a scheme, only before an IP address or a port. Anything else is matched as an e-mail address. */
const HOST_CREDENTIALS =
  /[^\s"'<>/@:=]{1,256}:[^\s"'<>/]{0,1024}@(?=[\w.-]+:\d|\d+\.\d+\.\d+\.\d+|\[|localhost\b)/g;
const BEARER_TOKEN = /\bbearer\s+[\w.~+/-]+=*/gi;
const BASIC_CREDENTIALS = /\bbasic(?:\s|%20)+([\w+/-]+)=*/gi;
const JWT = /\beyJ[\w-]+\.[\w-]+\.[\w-]+\b/g;
const EMAIL_ADDRESS = /\b[\w.%+-]{1,256}@[a-z\d.-]+\.[a-z]{2,}\b/gi;

export function redactSupportText(value: unknown, paths: readonly RedactionPath[] = []): string {
  let text = String(value ?? "");
  // Longest first, so that a session folder inside the documents folder is named as what it is.
  const longestFirst = paths.filter((path) => path.value).sort((a, b) => b.value.length - a.value.length);
  for (const path of longestFirst) text = text.replace(pathPattern(path.value), () => path.replacement);
  text = text
    // How some libraries write the quotes of JSON inside JSON.
    .replace(/\\u0022/g, String.raw`\"`)
    .replace(ADDRESS_CREDENTIALS, "$1<redacted>@")
    .replace(HOST_CREDENTIALS, "<redacted>@")
    .replace(BEARER_TOKEN, "Bearer <redacted>")
    // "Basic" is an ordinary word, so redact only if the Base64 that follows decodes to a user:password pair.
    .replace(BASIC_CREDENTIALS, (found, code) =>
      Buffer.from(code, "base64").includes(":") ? "Basic <redacted>" : found,
    )
    .replace(JWT, "<redacted-jwt>")
    .replace(EMAIL_ADDRESS, "<redacted-email>");
  return redactCredentialPairs(text);
}

/** A copy that is also bounded in depth and width. */
export function sanitizeSupportValue(
  value: unknown,
  paths: readonly RedactionPath[] = [],
  depth = 0,
): unknown {
  if (depth > 10) return "<depth-limit>";
  if (value === null || ["undefined", "boolean", "number"].includes(typeof value)) return value;
  if (typeof value !== "object") return redactSupportText(value, paths);
  if (value instanceof Error) return { name: value.name, message: redactSupportText(value.message, paths) };
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return `<binary:${value.byteLength}>`;
  if (Array.isArray(value)) {
    return value.slice(0, 200).map((element) => sanitizeSupportValue(element, paths, depth + 1));
  }
  const members = Object.entries(value).slice(0, 300);
  return Object.fromEntries(
    members.map(([key, member]) => [
      key,
      CREDENTIAL_WORD.test(key) ? "<redacted>" : sanitizeSupportValue(member, paths, depth + 1),
    ]),
  );
}

/** Matches a path even if it has been JSON-escaped or URL-encoded, any number of times. */
export function pathPattern(path: string): RegExp {
  const pieces = Array.from(path.normalize(), (character) => {
    if (/[a-z\d]/i.test(character)) return character;
    // In a file URL, a Windows path has forward slashes.
    const letters = character === "\\" ? ["\\", "/"] : [character.toLowerCase(), character.toUpperCase()];
    // Some file systems store accented letters in decomposed form (NFD).
    const spellings = new Set(letters.flatMap((letter) => [letter, letter.normalize("NFD")]));
    const patterns = Array.from(spellings).flatMap((spelling) => [
      spelling.replace(/./gsu, (sign) => String.raw`\\{0,99}${sign.replace(/[$()*+.?[\\\]^{|}]/, "\\$&")}`),
      Array.from(Buffer.from(spelling), (byte) => `%(?:25)*${hexadecimal(byte, 2)}`).join(""),
      spelling.replace(/./gs, (unit) => String.raw`\\{1,99}u${hexadecimal(unit.charCodeAt(0), 4)}`),
    ]);
    // In a query string, a space may be a plus sign.
    if (character === " ") patterns.push(String.raw`\+`);
    return `(?:${patterns.join("|")})`;
  });
  return new RegExp(pieces.join(""), "gi");
}

function hexadecimal(value: number, digits: number): string {
  return value.toString(16).padStart(digits, "0");
}

function redactCredentialPairs(text: string): string {
  let result = "";
  let done = 0;
  for (const match of text.matchAll(CREDENTIAL_KEY)) {
    const start = match.index + match[0].length;
    // Inside a value that has already been redacted.
    if (match.index < done) continue;
    const [end, replacement] = match[2] ? quotedKeyValue(text, start, match) : plainValue(text, start, match);
    result += text.slice(done, start) + replacement;
    done = end;
  }
  return result + text.slice(done);
}

/** Where the value of a key like `"token":` ends, and what takes its place. */
function quotedKeyValue(text: string, start: number, [key, word]: RegExpExecArray): [number, string] {
  const quote = quoteAt(text, start);
  if (quote) return [endOfString(text, start, quote), `${quote}<redacted>${quote}`];
  if (/[[{]/.test(text.charAt(start))) return [endOfBrackets(text, start), '"<redacted>"'];
  // A number may be a PIN. Keys such as "tokenLength" are safe: they are logged in place of the secret.
  const isWholeName = /^\W/.test(key.slice(word!.length));
  const value = isWholeName ? matchAt(/(?!true|false|null)[^\s,;\]}]+/y, text, start) : "";
  return [start + value.length, value && '"<redacted>"'];
}

function plainValue(text: string, start: number, [, word]: RegExpExecArray): [number, string] {
  if (/[[{]/.test(text.charAt(start))) return [endOfBrackets(text, start), "<redacted>"];
  // A header's value goes on to the end of its line.
  if (/^cookie$/i.test(word!)) return [start + matchAt(/.+/y, text, start).length, "<redacted>"];
  const quote = quoteAt(text, start);
  if (quote) return [endOfString(text, start, quote), "<redacted>"];
  const value = matchAt(/<redacted>|[^\s,;]+/y, text, start);
  const credentials = /^authorization$/i.test(word!)
    ? matchAt(/[ \t]+(?!<redacted>).+/y, text, start + value.length)
    : "";
  return [
    start + value.length + credentials.length,
    `${value && "<redacted>"}${credentials && " <redacted>"}`,
  ];
}

/** The quote that opens here, with its backslashes when the JSON stands inside another text. */
function quoteAt(text: string, start: number): string {
  return matchAt(/\\*["'`]/y, text, start);
}

/** The index after the closing quote; the end of the line when the text was cut. */
function endOfString(text: string, start: number, quote: string): number {
  const lineEnd = start + matchAt(/.*/y, text, start).length;
  const depth = quote.length - 1;
  const mark = quote.at(-1)!;
  const from = start + quote.length;
  for (let at = text.indexOf(mark, from); at >= 0 && at < lineEnd; at = text.indexOf(mark, at + 1)) {
    let backslashes = 0;
    while (at - backslashes > from && text[at - backslashes - 1] === "\\") backslashes += 1;
    // The closing quote carries as many backslashes as the opening one, after whole escaped backslashes.
    if (backslashes < depth || (backslashes - depth) % (2 * (depth + 1))) continue;
    // A doubled quote stands for one inside the value, as in SQL.
    if (!text.startsWith(quote, at + 1)) return at + 1;
    at += quote.length;
  }
  return lineEnd;
}

function endOfBrackets(text: string, start: number): number {
  let open = 0;
  for (let at = start; at < text.length; ) {
    const quote = quoteAt(text, at);
    if (quote) {
      at = endOfString(text, at, quote);
      continue;
    }
    if ("[{".includes(text[at]!)) open += 1;
    if ("]}".includes(text[at]!)) open -= 1;
    at += 1;
    if (open === 0) return at;
  }
  return text.length;
}

function matchAt(sticky: RegExp, text: string, index: number): string {
  sticky.lastIndex = index;
  return sticky.exec(text)?.[0] ?? "";
}
