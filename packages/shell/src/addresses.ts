/** Translates URLs between the application origin and its https alias in the browser. Other URLs are unchanged. */
export class Addresses {
  readonly origin: string;
  readonly browserOrigin: string;

  constructor(origin: string, browserOrigin: string) {
    this.origin = origin;
    this.browserOrigin = browserOrigin;
  }

  toBrowser(address: string): string {
    return swap(address, this.origin, this.browserOrigin);
  }

  fromBrowser(address: string): string {
    return swap(address, this.browserOrigin, this.origin);
  }

  /** Whether the URL belongs to the same site as the application's pages: the host without its first label. */
  isSameSite(address: string): boolean {
    const { protocol, hostname } = new URL(this.browserOrigin);
    const url = new URL(address);
    return url.protocol === protocol && url.hostname.endsWith(hostname.slice(hostname.indexOf(".")));
  }

  isOwn(address: string): boolean {
    return startsAt(address, this.origin) || startsAt(address, this.browserOrigin);
  }
}

function startsAt(address: string, origin: string): boolean {
  return address.startsWith(origin) && /^([/?#]|$)/.test(address.slice(origin.length));
}

function swap(address: string, from: string, to: string): string {
  return startsAt(address, from) ? to + address.slice(from.length) : address;
}
