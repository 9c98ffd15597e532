/*
 * Keeps the developer switches in local storage, with the settings file deciding those that the
 * user has not touched. The map is filled once, when the service is made, so the settings have to
 * be loaded by then. Toggling updates storage and map first and announces the flag afterwards, so
 * listeners already read the new state.
 */
import { Injectable } from '@angular/core';
import { BehaviorSubject, filter, type Observable, Subject } from 'rxjs';
import { settings } from '../environment/settings';

/** Switches for developers and testers; each value is its plain key in local storage. */
export enum DeveloperFlags {
  DevToolsEnabled = 'dev_tools_enabled',
  PreventRestartWorker = 'experimental_prevent_restart_worker',
  VoIPDisableBackwardsCompatiblity = 'voip_disable_backwards_compatibility',
  SocketDebug = 'debug',
  DisableFileCache = 'disable_file_cache',
  ReadOnVisible = 'read_on_visible',
  EmoticonsVisible = 'emoticons_visible',
  LiveLocation = 'live_location',
  ChangeTheme = 'change_theme',
  AnswerMsgInPrivate = 'answer_msg_in_private',
  ChatsSearchInput = 'chats_search_input',
  Megolm = 'megolm',
  DisableObjectCache = 'disable_object_cache',
  Livekit = 'livekit',
}

interface FlagState {
  valueToEnable: string;
  value: boolean;
}

@Injectable({ providedIn: 'root' })
export class DeveloperToolsService {
  readonly devTools = new Map<DeveloperFlags, FlagState>(
    Object.values(DeveloperFlags)
      // live location has no switch yet
      .filter((flag) => flag !== DeveloperFlags.LiveLocation)
      .map((flag) => {
        const valueToEnable = enablingValue(flag);
        return [flag, { valueToEnable, value: isOn(flag) }];
      }),
  );
  readonly flagChanged$ = new Subject<DeveloperFlags>();
  readonly showTools$ = new BehaviorSubject(false);

  isFlagEnabled(flag: DeveloperFlags): boolean {
    return this.devTools.get(flag)?.value ?? false;
  }

  toggleFlag(flag: DeveloperFlags): void {
    const state = this.devTools.get(flag);
    if (!state) return;
    // Starts from storage, not from the cached value, which is outdated if another window has
    // switched the flag since.
    state.value = !isOn(flag);
    // Switching off a flag that the settings file names needs a stored 'false': with the key
    // removed, isOn would fall back to the file and the flag would be on again.
    if (state.value) localStorage.setItem(flag, state.valueToEnable);
    else if (startsOn(flag)) localStorage.setItem(flag, 'false');
    else localStorage.removeItem(flag);
    this.flagChanged$.next(flag);
  }

  /**
   * Emits on toggles only; for the state at the start, ask isFlagEnabled.
   */
  getFlagUpdates(flags: DeveloperFlags[]): Observable<DeveloperFlags> {
    return this.flagChanged$.pipe(filter((flag) => flags.includes(flag)));
  }

  showTools(): void {
    this.showTools$.next(true);
  }

  hideTools(): void {
    this.showTools$.next(false);
  }
}

const startsOn = (flag: DeveloperFlags): boolean => settings().developerFlags.includes(flag);

/**
 * Only a missing key leaves the choice to the settings. A stored value other than the enabling one
 * means off: 'true' under the key 'debug' does not count, since that flag needs '*'.
 */
function isOn(flag: DeveloperFlags): boolean {
  const stored = localStorage.getItem(flag);
  return stored === null ? startsOn(flag) : stored === enablingValue(flag);
}

function enablingValue(flag: DeveloperFlags): string {
  if (flag === DeveloperFlags.DevToolsEnabled) return settings().developerCode;
  // the library of the push connection reads this one itself
  return flag === DeveloperFlags.SocketDebug ? '*' : 'true';
}
