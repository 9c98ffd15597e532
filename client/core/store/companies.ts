/*
 * Keeps the organisations in a map by id and the active one as a bare id. `SetActiveCompanyAction`
 * carries a whole organisation; the effect splits it into a lower-case `set_company`, which stores
 * the id, and an add, which puts the object into the map where `selectActiveCompany` looks it up.
 */
import { inject, Injectable } from '@angular/core';
import { Actions, createEffect, ofType } from '@ngrx/effects';
import { createFeatureSelector, createSelector } from '@ngrx/store';
import { concatMap, filter, of } from 'rxjs';
import type { Company } from '../models/company/company';
import { type ById, collectionReducer, type PayloadAction, put, replace, setAll } from './slice';

export enum CompanyActionType {
  UPDATE_COMPANY = 'UPDATE_COMPANY',
  SET_COMPANIES = 'SET_COMPANIES',
  ADD_COMPANY = 'ADD_COMPANY',
}

export class CompanyAction implements PayloadAction {
  constructor(
    readonly type: CompanyActionType,
    readonly payload: Company | Company[],
  ) {}
}

/** Makes an organisation the active one. */
export class SetActiveCompanyAction implements PayloadAction {
  readonly type = 'SET_COMPANY';
  constructor(readonly payload: Company | null) {}
}

export const companiesReducer = collectionReducer<ById<Company>>(new Map(), {
  [CompanyActionType.SET_COMPANIES]: setAll,
  [CompanyActionType.UPDATE_COMPANY]: replace,
  [CompanyActionType.ADD_COMPANY]: put,
});

/**
 * `collectionReducer` passes over a falsy payload, so null or 0 leaves the active id as it is.
 */
export const activeCompanyReducer = collectionReducer<number | null>(null, { set_company: (_, id) => id });

const selectCompaniesById = createFeatureSelector<ById<Company>>('companies');
export const selectActiveCompanyId = createFeatureSelector<number | null>('activeCompany');

export const selectCompanies = createSelector(selectCompaniesById, (companies) => [...companies.values()]);
/**
 * Null without an active id, and also while the map has no entry for it.
 */
export const selectActiveCompany = createSelector(
  selectCompaniesById,
  selectActiveCompanyId,
  (companies, id) => (id === null ? null : (companies.get(id) ?? null)),
);

@Injectable()
export class ActiveCompanyEffects {
  private readonly actions$ = inject(Actions);

  /**
   * A null payload stops at the filter and changes neither id nor map; the `!` further down relies
   * on that.
   */
  readonly setActiveCompany$ = createEffect(() =>
    this.actions$.pipe(
      ofType<SetActiveCompanyAction>('SET_COMPANY'),
      filter(({ payload }) => !!payload),
      concatMap(({ payload }) =>
        of<PayloadAction[]>(
          { type: 'set_company', payload: payload!.id },
          new CompanyAction(CompanyActionType.ADD_COMPANY, payload!),
        ),
      ),
    ),
  );
}
