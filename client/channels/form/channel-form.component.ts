import {
  ChangeDetectionStrategy,
  Component,
  ElementRef,
  type OnInit,
  afterRenderEffect,
  computed,
  inject,
  input,
  model,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import {
  ChannelInvitePermission,
  ChannelTypeEnum,
  ChatHistorySharingTypes,
  WritableEnum,
} from '@core/models/chats/chat';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { selectActiveCompany } from '@core/store/companies';
import { afterPress } from '@kit/controls/after-press';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { type ChannelFormData, SECONDS_OF_A_DAY, withoutMarkup } from './channel-form-data';
import { ChannelImageComponent } from './channel-image.component';

const { Public, Password, Closed, Company, Encrypted } = ChannelTypeEnum;
const TEXTS = 'dashboard.chats.chatList.createChannelModal.createChannel';

const typeNotes: Partial<Record<ChannelTypeEnum, string>> = {
  [Public]: `${TEXTS}.channelPublicDescription`,
  [Password]: `${TEXTS}.channelPasswordProtectedDescription`,
  [Closed]: `${TEXTS}.channelEncryptedDescription`,
  [Encrypted]: `${TEXTS}.megolmDescription`,
};

const historyOptions = (
  [
    [ChatHistorySharingTypes.All, 'all'],
    [ChatHistorySharingTypes.MembersOnly, 'membersOnly'],
    [ChatHistorySharingTypes.PendingMembers, 'sinceInvite'],
  ] as const
).map(([value, name]) => ({
  value,
  text: `${TEXTS}.shareHistory.${name}.title`,
  note: `${TEXTS}.shareHistory.${name}.desc`,
}));

/** The form with which channels are created and edited. Saving is left to the screen that embeds it. */
@Component({
  selector: 'app-channel-form',
  imports: [
    ChannelImageComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    SelectBoxComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './channel-form.component.html',
  styleUrl: './channel-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelFormComponent implements OnInit {
  readonly formData = model.required<ChannelFormData>();
  readonly editMode = input(false);
  /** The form starts with this type, and with everybody allowed to write and to invite. */
  readonly defaultType = input<ChannelTypeEnum>();
  readonly hideType = input(false);
  readonly hideSelectPublicChannels = input(false);
  readonly hideSelectPasswordProtectedChannels = input(false);
  /** Hides the type "encrypted", and "closed" unless that is the default type. */
  readonly hideSelectEncryptedChannels = input(false);
  readonly hideSelectCompanyChannels = input(false);
  readonly hideDisclaimer = input(false);
  readonly hideInviteable = input(false);
  readonly hideWritePermissions = input(false);
  readonly hideMessageTtl = input(false);
  readonly showMxServerAlias = input(false);
  readonly channelNameError = input(false);
  readonly channelAutoDeletionError = input(false);
  /** Name and description come from a directory group or a contact group, and cannot be changed. */
  readonly LDAPorContactGroupChannel = input(false);
  readonly changed = output<ChannelFormData>();
  readonly isValidChange = output<boolean>();
  /** True while the two passwords differ. */
  readonly incomingChange = output<boolean>();
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly megolmEnabled = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.Megolm);

  protected readonly types = ChannelTypeEnum;
  protected readonly writers = WritableEnum;
  protected readonly historyOptions = historyOptions;
  // These two switches keep their state while a type hides them and overrides their field.
  protected readonly hiddenInSearch = signal(true);
  protected readonly onlyManagersCanInvite = signal(false);
  protected readonly channelAutoMsgDeletion = signal(false);
  /** As typed, which may not be a number yet. */
  protected readonly ttlText = signal('');
  protected readonly hasLeftPassword = signal(false);
  private readonly nameField = viewChild.required('name', { read: LabelInputComponent });
  private readonly nameElement = viewChild.required('name', { read: ElementRef<HTMLElement> });

  protected readonly settings = computed(() => this.company()?.settings);
  protected readonly mostDays = computed(() => (this.settings()?.ttl_server_content ?? 0) / SECONDS_OF_A_DAY);
  protected readonly typeNote = computed(() => typeNotes[this.formData().type]);
  protected readonly historyNote = computed(
    () => historyOptions.find(({ value }) => value === this.formData().shareHistory)?.note,
  );
  protected readonly typeOptions = computed((): Option[] => {
    const disabled = this.editMode();
    const hidesEncrypted = this.hideSelectEncryptedChannels();
    return [
      !this.hideSelectPublicChannels() && { value: Public, text: `${TEXTS}.public` },
      !this.hideSelectPasswordProtectedChannels() && { value: Password, text: `${TEXTS}.passwordProtected` },
      (!hidesEncrypted || this.defaultType() === Closed) && {
        value: Closed,
        text: `${TEXTS}.encrypted`,
        disabled,
      },
      !this.hideSelectCompanyChannels() && { value: Company, text: `${TEXTS}.company`, disabled },
      !hidesEncrypted && this.megolmEnabled && { value: Encrypted, text: `${TEXTS}.megolm`, disabled },
    ].filter((option) => option !== false);
  });
  protected readonly passwordsDiffer = computed(() => {
    const { type, password, passwordRepeat } = this.formData();
    return type === Password && (password ?? '') !== (passwordRepeat ?? '');
  });
  protected readonly isTtlValid = computed(
    () => !this.channelAutoMsgDeletion() || (this.formData().messageTtl ?? 0) > 0,
  );

  readonly isValid = computed(() => {
    const { name, type, password } = this.formData();
    const lacksName = !name.trim() && !this.LDAPorContactGroupChannel();
    const lacksPassword = type === Password && !password && !this.editMode();
    return !lacksName && !lacksPassword && !this.passwordsDiffer() && this.isTtlValid();
  });

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // The form is longer than its dialog, so a refused field may be out of view.
    afterRenderEffect(() => {
      if (this.channelNameError() || this.channelAutoDeletionError())
        element.querySelector('.error[role=alert]')?.scrollIntoView({ block: 'center' });
    });
  }

  ngOnInit(): void {
    const type = this.defaultType();
    const data: ChannelFormData = {
      ...this.formData(),
      ...(type && {
        type,
        writePermission: WritableEnum.All,
        inviteable: ChannelInvitePermission.All,
        showEvents: true,
        showActivities: true,
      }),
    };
    const messageTtl = (this.editMode() && data.messageTtl) || null;
    this.hiddenInSearch.set(!data.visible);
    this.onlyManagersCanInvite.set(data.inviteable !== ChannelInvitePermission.All);
    this.channelAutoMsgDeletion.set(messageTtl !== null);
    this.ttlText.set(String(messageTtl ?? ''));
    this.change({ ...data, messageTtl });
  }

  protected isOneOf(...types: ChannelTypeEnum[]): boolean {
    return types.includes(this.formData().type);
  }

  protected change(changes: Partial<ChannelFormData>): void {
    this.formData.update((data) => ({ ...data, ...changes }));
    this.incomingChange.emit(this.passwordsDiffer());
    this.changed.emit(this.formData());
    this.isValidChange.emit(this.isValid());
  }

  protected setName(typed: string): void {
    const name = withoutMarkup(typed);
    if (name !== typed) {
      // Bindings see no change when nothing but a tag was pasted.
      this.nameField().writeValue(name);
      this.nameElement().nativeElement.querySelector('input').value = name;
    }
    this.change({ name });
  }

  protected setImage(imgBase64: string): void {
    this.change(imgBase64 ? { imgBase64 } : { imgBase64, image: '' });
  }

  protected setType(type: ChannelTypeEnum): void {
    if (type === Public) return this.change({ type, visible: true, inviteable: ChannelInvitePermission.All });
    const visible = type === Closed || type === Encrypted ? !this.hiddenInSearch() : this.formData().visible;
    this.change({ type, visible, inviteable: this.inviteableBySwitch() });
  }

  protected setHidden(isOn: boolean): void {
    this.hiddenInSearch.set(isOn);
    this.change({ visible: !isOn });
  }

  protected setManagersInvite(isOn: boolean): void {
    this.onlyManagersCanInvite.set(isOn);
    this.change({ inviteable: this.inviteableBySwitch() });
  }

  protected setAutoDeletion(isOn: boolean): void {
    this.channelAutoMsgDeletion.set(isOn);
    this.setTtl(String(isOn ? (this.settings()?.channel_message_ttl_default ?? 0) : 0));
  }

  protected leavePassword(): void {
    afterPress(() => this.hasLeftPassword.set(true));
  }

  protected setTtl(text: string): void {
    this.ttlText.set(text);
    const days = Number(text);
    this.change({ messageTtl: days === 0 ? null : days });
  }

  private inviteableBySwitch(): ChannelInvitePermission {
    return this.onlyManagersCanInvite() ? ChannelInvitePermission.Manager : ChannelInvitePermission.All;
  }
}
