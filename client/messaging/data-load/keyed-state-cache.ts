import { BehaviorSubject, type Observable, distinctUntilChanged, filter, take } from 'rxjs';

/** Values by key, each loaded once when somebody first asks for it. A subclass says how. */
export abstract class KeyedStateCache<Key, Value> {
  protected readonly stateSubjects = new Map<Key, BehaviorSubject<Value | undefined>>();

  select(key: Key): Observable<Value> {
    const known = this.stateSubjects.get(key);
    if (known) return present(known);
    const state = this.entry(key);
    this.loadItem(key)
      .pipe(take(1))
      .subscribe((value) => {
        if (value !== null) state.next(value);
        // what could not be loaded is asked for again next time
        else if (state.value === undefined) this.stateSubjects.delete(key);
      });
    return present(state);
  }

  set(key: Key, value: Value): Observable<Value> {
    const state = this.stateSubjects.get(key) ?? this.entry(key);
    state.next(value);
    return present(state);
  }

  /** null when there is no value, or none could be fetched. */
  protected abstract loadItem(key: Key): Observable<Value | null>;

  private entry(key: Key): BehaviorSubject<Value | undefined> {
    const state = new BehaviorSubject<Value | undefined>(undefined);
    this.stateSubjects.set(key, state);
    return state;
  }
}

const present = <Value>(state: Observable<Value | undefined>): Observable<Value> =>
  state.pipe(
    filter((value): value is Value => value !== undefined && value !== null),
    distinctUntilChanged(),
  );
