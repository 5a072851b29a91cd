// URLs of the images that the main process serves. They are relative, because the browser maps the program's URL
// scheme to another origin.
import { LOCAL_WEB_HOST } from "../../shared/constants.ts";

/** URL of a file in the session, calibration or temporary folder. */
export function fileUrlFromPath(path: string): string {
  return `/_file_?path=${encodeURIComponent(path)}`;
}

/** URL of a photo's thumbnail. */
export const thumbnailUrlFromPath = (path: string) => `${fileUrlFromPath(path)}&thumbnail`;

export function avatarUrlFromRemote(address: string): string {
  return `/_avatar_?url=${encodeURIComponent(address)}`;
}

/**
 * An image of a submission. Images of the local stack keep their URL. The result is absolute, because a relative URL
 * in an image record is resolved against the API's base URL.
 */
export function imageUrlFromRemote(address: string): string {
  const host = URL.canParse(address) ? new URL(address).hostname : "";
  if (host === LOCAL_WEB_HOST || host === "127.0.0.1") return address;
  return `${location.origin}/_image_?url=${encodeURIComponent(address)}`;
}

/** An avatar with the user's initials, for users without a profile image. */
export function fallbackAvatarDataUrl(name: string, email: string): string {
  const initials =
    `${name} ${email}`
      .replace(/[^a-z0-9]/gi, "")
      .slice(0, 2)
      .toUpperCase() || "U";
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 72 72" width="72" height="72">
    <linearGradient id="ground" x1="0" y1="0" x2="1" y2="1">
      <stop stop-color="#1f4d8f"/><stop offset="1" stop-color="#0f2f57"/>
    </linearGradient>
    <rect width="72" height="72" rx="36" fill="url(#ground)"/>
    <text x="36" y="45" text-anchor="middle" font-size="28" font-family="IBM Plex Sans, Segoe UI, sans-serif" fill="#e8f0ff">${initials}</text>
  </svg>`;
  return `data:image/svg+xml;charset=UTF-8,${encodeURIComponent(svg)}`;
}
