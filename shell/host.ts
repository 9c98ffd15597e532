import type { PageMessages } from './bridge/page-messages';
import type { Edition, ShellSettings } from './edition';
import type { ShellPaths } from './paths';
import type { DesktopRuntime } from './runtime/desktop-runtime';
import type { System } from './system';

/** What every service of the shell works with. */
export interface Host {
  readonly runtime: DesktopRuntime;
  readonly system: System;
  readonly messages: PageMessages;
  readonly edition: Edition;
  readonly settings: ShellSettings;
  readonly paths: ShellPaths;
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** Whether the system has refused something for one of these reasons. */
export const hasCode = (error: unknown, ...codes: string[]): boolean =>
  codes.includes((error as NodeJS.ErrnoException).code ?? '');
