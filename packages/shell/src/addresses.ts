/** Translates URLs between the application origin and its https alias in the browser. Other URLs are unchanged. */
export class Addresses {
  readonly own: string;
  readonly browsers: string;

  constructor(own: string, browsers: string) {
    this.own = own;
    this.browsers = browsers;
  }

  toBrowser(address: string): string {
    return swap(address, this.own, this.browsers);
  }

  fromBrowser(address: string): string {
    return swap(address, this.browsers, this.own);
  }

  isOwn(address: string): boolean {
    return startsAt(address, this.own) || startsAt(address, this.browsers);
  }
}

function startsAt(address: string, origin: string): boolean {
  return address.startsWith(origin) && /^([/?#]|$)/.test(address.slice(origin.length));
}

function swap(address: string, from: string, to: string): string {
  return startsAt(address, from) ? to + address.slice(from.length) : address;
}
