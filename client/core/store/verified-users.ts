/*
 * Keeps the contact keys that the user has compared, as a set of record objects. A set tells
 * objects apart by identity, so one contact can have several records, and an equal copy becomes a
 * second entry. Each change builds a new set, which the selector hands out as an array.
 */
import { createFeatureSelector, createSelector } from '@ngrx/store';
import { collectionReducer, type PayloadAction } from './slice';

/** A contact's key that the user has compared and signed. */
export interface VerifiedUserKey {
  userId: number;
  /** Base64 fingerprint of the contact's public signing key. */
  keyFingerprint: string;
  keyFingerprintSignature: string;
  /**
   * Records with false here do not count when `isUserVerified` looks for a match.
   */
  signatureMatch: boolean;
  time: Date;
}

export enum VerifiedUserActionType {
  ADD_VERIFIED_USER = 'ADD_VERIFIED_USER',
  ADD_VERIFIED_USERS = 'ADD_VERIFIED_USERS',
  SET_VERIFIED_USERS = 'SET_VERIFIED_USERS',
  REMOVE_VERIFIED_USER = 'REMOVE_VERIFIED_USER',
  UPDATE_VERIFIED_USER = 'UPDATE_VERIFIED_USER',
}

export class VerifiedUserAction implements PayloadAction {
  constructor(
    readonly type: VerifiedUserActionType,
    readonly payload: VerifiedUserKey | VerifiedUserKey[],
  ) {}
}

type Records = ReadonlySet<VerifiedUserKey>;

export const verifiedUsersReducer = collectionReducer<Records>(new Set(), {
  [VerifiedUserActionType.SET_VERIFIED_USERS]: (_, records: VerifiedUserKey[]) => new Set(records),
  [VerifiedUserActionType.ADD_VERIFIED_USERS]: (set, records: VerifiedUserKey[]) =>
    new Set([...set, ...records]),
  [VerifiedUserActionType.ADD_VERIFIED_USER]: (set, record: VerifiedUserKey) => new Set([...set, record]),
  // The payload is not looked at: the stored record must have been changed already, and the new
  // set only makes the selectors run again.
  [VerifiedUserActionType.UPDATE_VERIFIED_USER]: (set) => new Set(set),
  // Removes the very object given; a copy with equal fields removes nothing.
  [VerifiedUserActionType.REMOVE_VERIFIED_USER]: (set, record: VerifiedUserKey) =>
    new Set([...set].filter((entry) => entry !== record)),
});

export const selectVerifiedUsers = createSelector(
  createFeatureSelector<Records>('verifiedUsers'),
  (records) => [...records],
);
