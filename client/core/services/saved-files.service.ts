import { inject, Injectable } from '@angular/core';
import type { SavedFile } from '@base/shell-bridge';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { DialogMessageKind, ErrorMessageReaction } from '../dialogs/dialog-message';
import { GlobalDialogMessageService } from '../dialogs/global-dialog-message.service';
import { ShellBridgeService } from '../session/shell-bridge.service';

const { Continue, Ok } = ErrorMessageReaction;
const TOAST_MS = 6000;
/** If saving takes longer, the user is told that it is running. Else they would click again. */
const PATIENCE_MS = 1000;

export class NotSaved extends Error {
  constructor(readonly file: SavedFile) {
    super(`"${file.name}" could not be saved.`);
  }
}

/** Tells where the desktop program has put a file, or that it could not. Browsers show their downloads themselves. */
@Injectable({ providedIn: 'root' })
export class SavedFilesService {
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  private readonly waiting = new Map<string, (file: SavedFile) => void>();
  /** The newest file that the user has not been told of. Of several that arrive during one notice, only this one is named. */
  private news?: SavedFile;
  private isTelling = false;

  constructor() {
    this.shell?.onFileSaved((file) => this.take(file));
  }

  /** Yields nothing in a browser. After a failure the caller tells the user. */
  whenSaved(address: string): Promise<SavedFile | undefined> {
    if (!this.shell) return Promise.resolve(undefined);
    return new Promise((resolve, reject) =>
      this.waiting.set(address, (file) => (file.id ? resolve(file) : reject(new NotSaved(file)))),
    );
  }

  async open({ id, name }: SavedFile): Promise<void> {
    await this.shell!.openSavedFile(id!).catch(() => this.say(DialogMessageKind.error, 'gone', name));
  }

  async showInFolder({ id, name }: SavedFile): Promise<void> {
    await this.shell!.showSavedFile(id!).catch(() => this.say(DialogMessageKind.error, 'gone', name));
  }

  /** Has the shell fetch a file. It is asked for once, however often the user clicks meanwhile. */
  fetch(name: string, address: string, ask: () => void): void {
    const tellOfBeginning = () => this.say(DialogMessageKind.info, 'running', name);
    if (this.waiting.has(address)) return tellOfBeginning();
    const timer = setTimeout(tellOfBeginning, PATIENCE_MS);
    this.whenSaved(address)
      .catch((error: NotSaved) => this.tellOfFailure(error))
      .finally(() => clearTimeout(timer));
    ask();
  }

  tellOfFailure({ file: { name, isDiskFull } }: NotSaved): void {
    this.say(DialogMessageKind.error, isDiskFull ? 'diskFull' : 'failed', name);
  }

  private take(file: SavedFile): void {
    const done = this.waiting.get(file.address);
    this.waiting.delete(file.address);
    if (done) done(file);
    else if (!file.id) this.tellOfFailure(new NotSaved(file));
    if (!file.id) return;
    this.news = file;
    if (!this.isTelling) void this.tell();
  }

  private async tell(): Promise<void> {
    this.isTelling = true;
    for (let file; (file = this.news);) {
      this.news = undefined;
      const say = (key: string) => this.translate.instant(`shared.savedFiles.${key}`, { name: file!.name });
      const actions = new Map([[Continue, say('show')]]);
      if (file.isOpenable) actions.set(Ok, say('open'));
      const toast$ = this.messages.showToastWithActions(
        DialogMessageKind.success,
        say('done'),
        actions,
        TOAST_MS,
      );
      const reaction = await firstValueFrom(toast$);
      if (reaction === Ok) void this.open(file);
      if (reaction === Continue) void this.showInFolder(file);
    }
    this.isTelling = false;
  }

  private say(kind: DialogMessageKind, text: 'diskFull' | 'failed' | 'gone' | 'running', name: string): void {
    this.messages.showToastWithHtml(kind, `shared.savedFiles.${text}`, { name }).subscribe();
  }
}
