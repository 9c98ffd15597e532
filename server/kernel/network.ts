import { isIPv6 } from 'node:net';

/** Whoever has one address of IPv6 has all that begin with the same 64 bits, and could guess from each. */
export function networkOf(address: string): string {
  if (!isIPv6(address)) return address;
  const [start, end] = address.split('::').map((part) => part.split(':').filter(Boolean));
  const zeros = Array<string>(end ? 8 - start.length - end.length : 0).fill('0');
  return [...start, ...zeros, ...(end ?? [])].slice(0, 4).join(':');
}
