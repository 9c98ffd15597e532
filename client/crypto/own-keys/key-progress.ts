import type { BehaviorSubject } from 'rxjs';
import { type KeyGenerationProgress, KeyGenerationStep as Step } from '../encryption-records';

/** The message text of the error that the making of keys ends with. */
export enum KeyGenerationError {
  /** the server's lock for key generation was not obtained */
  Lock = 'lock',
  /** the user has made their first keys elsewhere meanwhile */
  Exists = 'exists',
  /** the server could not be asked; nothing was changed */
  NoAnswer = 'noAnswer',
  Generation = 'generation',
  Store = 'store',
  Other = 'other',
}

export type ProgressStream = BehaviorSubject<KeyGenerationProgress[]>;

const NEW_KEYS = [
  Step.GeneratingEncKey,
  Step.GeneratingSignKey,
  Step.EncryptingEncKey,
  Step.EncryptingSigningKey,
  Step.UplodingEncKey,
  Step.UploadingSigningKey,
  Step.GeneratingMEK,
];
const NEW_SIGNING_KEY = [
  Step.GeneratingSignKey,
  Step.EncryptingEncKey,
  Step.EncryptingSigningKey,
  Step.UplodingEncKey,
  Step.UploadingSigningKey,
];
const toDo = (steps: readonly Step[]): KeyGenerationProgress[] =>
  steps.map((step) => ({ step, done: false }));

/** Marks steps in the caller's list. Each change publishes a fresh copy. */
export class KeyProgress {
  private constructor(private readonly progress: ProgressStream) {}

  static forNewKeys(progress: ProgressStream): KeyProgress {
    progress.next([...progress.value, ...toDo(NEW_KEYS)]);
    return new KeyProgress(progress);
  }

  /** A caller that has listed these steps itself keeps its list. */
  static forNewSigningKey(progress: ProgressStream): KeyProgress {
    const isListed = progress.value.some(({ step }) => step === Step.GeneratingSignKey);
    progress.next(isListed ? [...progress.value] : toDo(NEW_SIGNING_KEY));
    return new KeyProgress(progress);
  }

  readonly done = (step: Step): void => markDone(this.progress, step);
}

export function markDone(progress: ProgressStream, step: Step): void {
  progress.next(progress.value.map((entry) => (entry.step === step ? { step, done: true } : entry)));
}
