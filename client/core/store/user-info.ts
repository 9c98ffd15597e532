/*
 * Keeps the signed-in user, starting from an empty `User` instead of null.
 */
import { createFeatureSelector } from '@ngrx/store';
import { User } from '../models/people/user';
import { type PayloadAction, valueReducer } from './slice';

export enum UserInfoActionType {
  SET_USERINFO = 'SET_USERINFO',
}

export class UserInfoAction implements PayloadAction {
  constructor(
    readonly type: UserInfoActionType,
    readonly payload: User,
  ) {}
}

/**
 * Stores the payload itself, not a copy: selectors do not notice the same object dispatched again
 * after a change.
 */
export const userInfoReducer = valueReducer<User>(UserInfoActionType.SET_USERINFO, new User());

/** The signed-in user; one without id while nobody is signed in. */
export const selectUserInfo = createFeatureSelector<User>('userInfo');
