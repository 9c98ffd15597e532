/*
 * Keeps a template's text as a draft and turns the edits made in a framed document back into that
 * text. The draft follows the template input and feeds the frame, and once the frame hands over
 * its document, startEditing binds an EditedMail and a MailEditing to that draft. Changes in the
 * frame then flow into a separate signal, which decides whether the template counts as edited.
 * Toolbar commands go straight to the editing object, except the two that first wait for an
 * address.
 */
import { ChangeDetectionStrategy, Component, computed, input, linkedSignal, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { validateEmail } from '@base/text/email-address';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { IconBaseEnum as Icon } from '@kit/icon/icon-table';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe } from '@ngx-translate/core';
import { DocumentFrameComponent, type FramedDocument } from '../document-frame/document-frame.component';
import { documentOf, EditedMail } from './edited-mail';
import { MailEditing } from './editing/mail-editing';

const T = 'dashboard.companySettings.templates.editor';

/** The last two need an address. */
const COMMANDS = [
  ['undo', Icon.Undo],
  ['redo', Icon.Redo],
  ['bold', Icon.Bold],
  ['italic', Icon.Italic],
  ['justifyLeft', Icon.AlignLeft],
  ['justifyCenter', Icon.AlignCenter],
  ['justifyRight', Icon.AlignRight],
  ['justifyFull', Icon.AlignJustify],
  ['insertUnorderedList', Icon.ListBullets],
  ['insertOrderedList', Icon.ListNumbers],
  ['outdent', Icon.Outdent],
  ['indent', Icon.Indent],
  ['createLink', Icon.Link],
  ['insertImage', Icon.Photo],
] as const;
/**
 * Derived from the rows above, so a command added there is accepted by `use` and, unless it is
 * handled apart, goes on to `run`.
 */
type Command = (typeof COMMANDS)[number][0];

/** Adds what is missing to a typed address, as mails have no relative ones. Placeholders stand for whole addresses. */
function completed(address: string): string {
  // Comes first, since a mail address has no scheme and would otherwise get the web prefix below.
  if (validateEmail(address)) return `mailto:${address}`;
  // An empty address stays empty, which `insert` relies on. `tel:5`, `[[NAME]]` and `#top` stay as
  // typed, while `a.b:80` gets the prefix, because the dot keeps `a.b` from matching as a scheme.
  return !address || /^([a-z][a-z\d+-]*:|\[\[|[#/])/i.test(address) ? address : `https://${address}`;
}

/** Edits one template: plain text as it is, HTML as it looks or as source. */
@Component({
  selector: 'app-mail-editor',
  imports: [
    ButtonComponent,
    DocumentFrameComponent,
    FocusOnInitDirective,
    FormsModule,
    IconButtonComponent,
    LabelInputComponent,
    RovingListDirective,
    SelectBoxComponent,
    TranslatePipe,
  ],
  templateUrl: './mail-editor.component.html',
  styleUrl: './mail-editor.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MailEditorComponent {
  /** A new object drops the edits. */
  readonly template = input.required<{ content: string }>();
  readonly isPlainText = input(false);
  /** Already translated. */
  readonly label = input.required<string>();

  protected readonly tools = COMMANDS.map(([command, icon]) => ({ command, icon, text: `${T}.${command}` }));
  protected readonly blocks = (['p', 'h1', 'h2', 'h3', 'blockquote', 'pre'] as const).map((value) => ({
    value,
    text: `${T}.block.${value}`,
  }));
  /** What the text field holds, or what the frame began with. */
  protected readonly draft = linkedSignal({
    source: this.template,
    // Wrapped in a new object each time, so that `content` can tell drafts apart by identity even
    // when their texts are equal.
    computation: ({ content }) => ({ content }),
  });
  /** The template with the edits so far, as the frame shows it. */
  private readonly typed = linkedSignal(() => this.draft().content);
  readonly isEdited = computed(() => this.typed() !== this.template().content);
  /**
   * Depends on the draft alone. Edits in the frame go to `typed`, so typing yields no new document
   * to load.
   */
  protected readonly source = computed(() => ({ html: documentOf(this.draft().content) }));
  protected readonly showsSource = signal(false);
  protected readonly block = signal('');
  protected readonly awaitingAddress = signal<'createLink' | 'insertImage' | null>(null);
  protected readonly address = signal('');
  /**
   * Remembers which draft the mail was made from.
   */
  private shown?: { draft: object; mail: EditedMail; editing: MailEditing };

  /** The template with the edits so far. */
  get content(): string {
    // Once the draft is replaced, the mail of the former one no longer counts, and the draft's own
    // text is returned.
    return this.shown?.draft === this.draft() ? this.shown.mail.content : this.draft().content;
  }

  protected startEditing(frame: FramedDocument): void {
    const mail = new EditedMail(this.draft().content, frame);
    const editing = new MailEditing(frame);
    this.shown = { draft: this.draft(), mail, editing };
    // Mutations arrive in batches, so a command that changes many nodes leads to one update.
    // Reading through `content` keeps a late batch of a replaced draft from bringing back its
    // text.
    new MutationObserver(() => this.typed.set(this.content)).observe(frame.document.body, {
      ...{ attributes: true, characterData: true, childList: true, subtree: true },
    });
    frame.document.addEventListener('selectionchange', () => this.block.set(editing.block));
  }

  protected toggleSource(): void {
    // Reads the edits out of the frame before the new draft makes `shown` outdated.
    this.draft.set({ content: this.content });
    this.awaitingAddress.set(null);
    this.showsSource.update((shows) => !shows);
  }

  protected use(command: Command): void {
    if (command !== 'createLink' && command !== 'insertImage') return this.shown?.editing.run(command);
    this.address.set(command === 'createLink' ? (this.shown?.editing.address ?? '') : '');
    this.awaitingAddress.set(command);
  }

  protected insert(): void {
    // Read before the signal is cleared below, which would lose the choice between link and image.
    const command = this.awaitingAddress();
    const address = completed(this.address().trim());
    this.awaitingAddress.set(null);
    if (!address) return;
    if (command === 'createLink') this.shown?.editing.link(address);
    else this.shown?.editing.insertImage(address);
  }

  protected setBlock(tag: string): void {
    this.shown?.editing.setBlock(tag);
  }
}
