/*
 * Backs the developer window: it passes the flags on to the template, follows the push connection,
 * loads the markdown parser on first opening and edits the theme's colours. Creating the component
 * already applies a stored palette, while the parser waits for `showTools$`. Colour edits live in
 * `colorPalette` until `applyColors` writes them both to the storage field and to the page.
 */
import { JsonPipe, NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  inject,
  Injector,
  signal,
  VERSION,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import type { ParserService } from '@chats/entries/markdown-worker';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { PaletteEntry } from '@core/session/ui-settings';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { loadMessaging } from '@messaging/provide-messaging';
import { filter, switchMap, take } from 'rxjs';
import { builtInPalette, isCustomPalette } from './color-palette';
import { flagSwitches } from './flag-switches';

/**
 * Event types that replace the connection text; the constructor ignores others from the same
 * stream, so ordinary traffic does not overwrite the state.
 */
const connectionEvents = new Set([
  'connect',
  'connection',
  'connect_error',
  'connect_timeout',
  'error',
  'disconnect',
  'disconnecting',
  'reconnect_attempt',
  'reconnecting',
  'reconnect_error',
  'reconnect_failed',
]);

/** Flags, the push connection, the markdown worker and the theme's colours, for developers and support. In English only. */
@Component({
  selector: 'app-developer-tools',
  imports: [
    DIALOG_PARTS,
    FormsModule,
    IconComponent,
    JsonPipe,
    LabelInputComponent,
    NgTemplateOutlet,
    ToggleComponent,
  ],
  templateUrl: './developer-tools.component.html',
  styleUrl: './developer-tools.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeveloperToolsComponent {
  private readonly page = inject(DOCUMENT).documentElement;
  private readonly connection = inject(SocketConnectionService);
  protected readonly tools = inject(DeveloperToolsService);
  protected readonly session = inject(TolvarinService);
  private readonly injector = inject(Injector);

  protected readonly switches = flagSwitches;
  protected readonly masterFlag = DeveloperFlags.DevToolsEnabled;
  protected readonly isShown = toSignal(this.tools.showTools$);
  protected readonly generalFrameworkVersion = VERSION.full;
  protected readonly generalBrowser = inject(BrowserSupportService).browser;
  protected readonly shellInfo = inject(ShellBridgeService).shellBridge?.getInfo();
  protected readonly showFullVersionString = signal(false);
  /**
   * The initial value counts until `connected$` emits; without it the signal could start as
   * undefined.
   */
  protected readonly socketConnected = toSignal(this.connection.connected$, {
    initialValue: this.connection.connected,
  });
  protected readonly socketConnection = signal(this.connection.connected ? 'Connected' : 'Not Connected');
  /**
   * A draft of the address, read once at creation. Changing it has no effect until `connectSocket`
   * compares it with the address in use.
   */
  protected readonly socketUrl = signal(this.connection.getSocketURL());
  /** Not before the window opens: the parser brings the messaging services along, also on the login page. */
  protected readonly parser = signal<ParserService | null>(null);
  /**
   * `take(1)` stands before the loading, so it ends just the wait for the window: reopening loads
   * nothing again, and the worker's status keeps flowing. Undefined until the first status
   * arrives.
   */
  protected readonly mdWorkerStatus = toSignal(
    this.tools.showTools$.pipe(
      filter(Boolean),
      take(1),
      switchMap(() => this.loadParser()),
      switchMap((parser) => parser.workerStatus$),
    ),
  );
  protected readonly showColorsSettings = signal(false);
  @persistedField(StorageKey.CustomColorPalette)
  private accessor lsCustomColorPalette: PaletteEntry[] | null | undefined;
  /**
   * The working copy that `applyColors` saves; it starts from the built-in colours, and
   * `initColors` may replace it.
   */
  protected colorPalette = builtInPalette();

  constructor() {
    // `takeUntilDestroyed` without an argument needs an injection context, so this subscription
    // belongs in the constructor or a field.
    this.connection.socketEvents$.pipe(takeUntilDestroyed()).subscribe(({ type }) => {
      if (connectionEvents.has(type)) this.socketConnection.set(type);
    });
    this.initColors();
  }

  /**
   * Flips the master flag and also closes the window, whichever way the flag went.
   */
  protected toggleDevTools(): void {
    this.tools.toggleFlag(this.masterFlag);
    this.tools.hideTools();
  }

  /**
   * An unedited address just connects; an edited one goes to `changeUrl` instead.
   */
  protected connectSocket(): void {
    if (this.socketUrl() === this.connection.getSocketURL()) this.connection.connect();
    else this.connection.changeUrl(this.socketUrl());
  }

  protected disconnectSocket(): void {
    this.connection.disconnect();
  }

  /**
   * Saves a deep copy, so later edits of the entries stay out of storage until the next call. The
   * colours become inline styles of the root element, which win over ordinary stylesheet rules. An
   * entry with an empty colour is saved but leaves the page's variable as it is.
   */
  protected applyColors(): void {
    this.lsCustomColorPalette = structuredClone(this.colorPalette);
    for (const { propName, hexCode } of this.colorPalette)
      if (hexCode) this.page.style.setProperty(propName, hexCode);
  }

  /** The page keeps its colours until it is reloaded. */
  protected resetColorPalette(): void {
    // After the reload `initColors` finds nothing stored and returns, which leaves the
    // stylesheet's colours in force.
    this.lsCustomColorPalette = null;
  }

  /**
   * Fetches the parser's code and the messaging part side by side, but asks the injector for the
   * parser only when both are there. If either fails, `parser` stays null.
   */
  private async loadParser(): Promise<ParserService> {
    const [entry] = await Promise.all([import('@chats/entries/markdown-worker'), loadMessaging()]);
    const parser = this.injector.get(entry.ParserService);
    this.parser.set(parser);
    return parser;
  }

  /**
   * Runs once, from the constructor. Without a stored palette, or with one of another size or
   * without any changed colour, the page gets no inline styles at all.
   */
  private initColors(): void {
    const stored = this.lsCustomColorPalette;
    if (!stored || !isCustomPalette(stored)) return;
    this.colorPalette = structuredClone(stored);
    this.applyColors();
  }
}
