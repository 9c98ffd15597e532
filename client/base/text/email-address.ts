const LOCAL_PART = /^(?:[^<>()[\]\\.,;:\s@"]+(?:\.[^<>()[\]\\.,;:\s@"]+)*|".+")$/;
const DOMAIN_PART = /^(?:\[\d{1,3}(?:\.\d{1,3}){3}\]|(?:[a-z\d-]+\.)+[a-z]{2,})$/;

/** Whether mail could be sent to this text. */
export function validateEmail(text: string): boolean {
  const at = text.lastIndexOf('@');
  return at > 0 && LOCAL_PART.test(text.slice(0, at)) && DOMAIN_PART.test(text.slice(at + 1).toLowerCase());
}

export const isSameAddress = (one: string, other: string): boolean =>
  one.toLowerCase() === other.toLowerCase();

/** Whether an address lies in one of the domains or below it: "notexample.org" is no part of "example.org". */
export function isInDomains(email: string, domains: readonly string[]): boolean {
  const address = email.toLowerCase();
  return domains
    .map((domain) => domain.toLowerCase().replace(/^[@.]/, ''))
    .some((domain) => address.endsWith(`@${domain}`) || address.endsWith(`.${domain}`));
}
