/** Translates URLs between the application origin and its https alias in the browser. Other URLs are unchanged. */
export class Addresses {
  readonly origin: string;
  browserOrigin: string;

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
