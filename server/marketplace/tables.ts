import type { Store } from '../kernel/store';

/** Who last switched a tool on, and when. Whether it is on is kept in the organisation's record. */
export interface ActivationRecord {
  /** The organisation's id and the tool's id, such as "3/7". */
  id: string;
  time: number;
  user_id: number;
}

export const marketplaceTables = (store: Store) => ({
  toolActivations: store.table<ActivationRecord>('toolActivations'),
});
