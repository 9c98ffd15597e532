import { collectionReducer } from '@core/store/slice';
import { createFeatureSelector } from '@ngrx/store';

/** An import that the server is working on. */
export interface UserImportToken {
  ASyncToken: string;
  CompanyId: number;
  /** How many users the server has accepted. */
  expected: number;
}

export enum UserImportTokenActionType {
  Add = 'ADD_ASYNC_TOKEN',
  Remove = 'REMOVE_ASYNC_TOKEN',
}

export class UserImportTokenAction {
  constructor(
    readonly type: UserImportTokenActionType,
    readonly payload: UserImportToken,
  ) {}
}

/** At most one for each organisation; the users page picks it up whenever it shows that organisation. */
export const userImportAsyncTokens = {
  name: 'userImportAsyncTokens',
  reducer: collectionReducer<readonly UserImportToken[]>([], {
    [UserImportTokenActionType.Add]: (tokens, token: UserImportToken) =>
      tokens.some(({ CompanyId }) => CompanyId === token.CompanyId) ? tokens : [...tokens, token],
    [UserImportTokenActionType.Remove]: (tokens, token: UserImportToken) =>
      tokens.filter(({ CompanyId }) => CompanyId !== token.CompanyId),
  }),
};

export const selectUserImportTokens = createFeatureSelector<readonly UserImportToken[]>(
  userImportAsyncTokens.name,
);
