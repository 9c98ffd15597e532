/*
 * Gives components one function that names a user and one that sorts users into a new array, both
 * reading the current settings at each call.
 */
import { inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { compareNames } from '@base/text/compare-names';
import type { User } from '../models/people/user';
import { TolvarinService } from './tolvarin.service';

/** How the user wants people to be named and sorted. */
export function injectNames() {
  // Needs an injection context; requireSync works because the source is a BehaviorSubject, which
  // emits on subscription.
  const settings = toSignal(inject(TolvarinService).userSettings$, { requireSync: true });
  return {
    nameOf: (user: User): string => user.getPreferredName(settings().userDisplay),
    sorted(users: readonly User[]): User[] {
      const [first, second] = settings().getPreferedSortingPipe() as ('firstName' | 'lastName')[];
      return users.toSorted((a, b) => compare(a[first], b[first]) || compare(a[second], b[second]));
    },
  };
}

/** Empty names come last. */
const compare = (a: string, b: string) => Number(!a) - Number(!b) || compareNames(a, b);
