export interface KeyStanding {
  firstKnownIndex: number;
  untrusted: boolean;
}

export interface MergeOutcome {
  /** Whose ratchet the record holds afterwards. */
  ratchet: 'stored' | 'offered';
  /** Whose word on the session's creator, and whose trust, the record carries afterwards. */
  origin: 'stored' | 'offered';
}

/**
 * What becomes of a stored session when another key for it is offered. `connects`: the earlier ratchet leads to the later
 * one. If not, one of them is forged, since anybody can make up an exported key under a session's id.
 */
export function mergeRule(stored: KeyStanding, offered: KeyStanding, connects: boolean): MergeOutcome {
  const isEarlier = offered.firstKnownIndex < stored.firstKnownIndex;
  const isMoreTrusted = stored.untrusted && !offered.untrusted;
  if (connects)
    return { ratchet: isEarlier ? 'offered' : 'stored', origin: isMoreTrusted ? 'offered' : 'stored' };
  const winner = isMoreTrusted || (stored.untrusted && isEarlier) ? 'offered' : 'stored';
  return { ratchet: winner, origin: winner };
}
