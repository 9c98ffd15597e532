import type { ChannelJson } from '@base/protocol/chats';
import { Injectable } from '@angular/core';
import { ChannelWebhook, CollaboardLink } from '@core/models/chats/channel-extensions';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import {
  ChannelInvite,
  ChannelInvitePermission,
  ChannelTypeEnum,
  Chat,
  CryptoProperties,
  WritableEnum,
} from '@core/models/chats/chat';
import { SortingEnum } from '@core/models/sorting';
import { flag, integerOr, listOf, listOfValues, model, type Json, type Loose } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json, jsonIfGiven } from '@core/request/form';
import { ServerErrorCode } from '@core/request/server-error-code';
import { CHAT_KEY_LIFETIME } from '@crypto/encryption-records';
import { BehaviorSubject, Observable, firstValueFrom } from 'rxjs';
import { ChannelKeys, keysMissing } from './channel-keys';
import type {
  ChannelChanges,
  ChannelListing,
  ChannelMembers,
  InviteCandidates,
  MemberListing,
  NewChannel,
} from './channel-records';
import type { ChatKeyEntry } from '../messages/chat-keys.service';
import { Page, allPages } from '../page';
import { inSteps, orDone } from '../steps';
import { holds, success } from '../success';

export type * from './channel-records';

/** A channel's id, or its room id on the device-encrypted side. */
type ChannelId = number | string;

const MEMBER_PAGE = 100;

/** Whoever knows a webhook's address may write into the channel. */
const unlogged = { log: ['url'] };

const channel = (payload: Json): Chat => required(model(Chat, payload.channel));

@Injectable({ providedIn: 'root' })
export class ChannelsService extends BaseApiService {
  private readonly keys = new ChannelKeys();

  /** The last complete member list, of whichever channel: go by its `channelId`. */
  readonly gotAllChannelMembers$ = new BehaviorSubject<ChannelMembers>({
    channelMembers: [],
    channelId: null,
  });
  /** The whiteboard open over the chat. */
  readonly openCollaboard$ = new BehaviorSubject<CollaboardLink | null>(null);

  static canWriteInChannel(chat: Chat | null | undefined): boolean {
    return !!chat?.membership?.isMember && !!chat.membership.canWrite;
  }

  /** The channels that the user belongs to. */
  channelsSubscripted(companyId: number, options: ChannelListing = {}): Observable<Chat[] | ApiError> {
    const { since, offset, limit, sorting } = options;
    return this.call(
      '/channels/subscripted',
      { company: companyId, timestamp: since, offset, limit, sorting: jsonIfGiven(sorting) },
      (p) => listOf(Chat, required(p.channels)),
    );
  }

  /** One id yields the channel or null, a list of ids a list. */
  infos(id: ChannelId, fields?: readonly string[]): Observable<Chat | null | ApiError>;
  infos(ids: readonly ChannelId[], fields?: readonly string[]): Observable<Chat[] | ApiError>;
  infos(
    idOrIds: ChannelId | readonly ChannelId[],
    fields?: readonly string[],
  ): Observable<Chat[] | Chat | null | ApiError> {
    const ids = Array.isArray(idOrIds) ? (idOrIds as readonly ChannelId[]) : [idOrIds as ChannelId];
    const field = typeof ids[0] === 'number' ? 'channel_ids' : 'mx_room_ids';
    return this.call('/channels/infos', { fields, ...(ids.length && { [field]: json(ids) }) }, (p) => {
      const channels = listOf(Chat, p.channels);
      return Array.isArray(idOrIds) ? channels : (channels[0] ?? null);
    });
  }

  /** Channels that are busy at the moment. */
  recommendations(): Observable<Chat[] | ApiError> {
    return this.call('/channels/recommendations', { company: this.companyId }, (p) =>
      listOfValues<Loose<ChannelJson>>(p.channels).map((record) =>
        Object.assign(new Chat().deserialize(record), { trendingCount: integerOr(record.message_count, 0) }),
      ),
    );
  }

  /** Channels that the user may find and join. */
  visible(limit = 30, offset = 0, search?: string | null): Observable<Chat[] | ApiError> {
    return this.call('/channels/visible', { company: this.companyId, limit, offset, search }, (p) =>
      listOf(Chat, p.channels),
    );
  }

  /** A page of members without the signed-in user. */
  members(channelId: number, options: MemberListing = {}): Observable<Page<User> | ApiError> {
    const {
      limit = MEMBER_PAGE,
      offset = 0,
      sorting = [SortingEnum.firstNameAsc],
      filter,
      search,
      fields,
    } = options;
    return this.call(
      '/channels/members',
      { channel_id: channelId, limit, offset, sorting: json(sorting), filter, search, fields: json(fields) },
      (p) => {
        const members = listOf(User, required(p.members));
        return {
          items: members.filter(({ id }) => id !== this.session.userInfo?.id),
          received: members.length,
        };
      },
    );
  }

  /** Loads the complete member list and publishes it on `gotAllChannelMembers$`; after a failure nothing is published. */
  async getAllChannelMembers(
    channelId: number,
    offset = 0,
    loaded: readonly User[] = [],
  ): Promise<User[] | ApiError> {
    const rest = await allPages(
      (next) => this.members(channelId, { limit: MEMBER_PAGE, offset: next }),
      offset,
    );
    if (rest instanceof ApiError) {
      console.error(
        `[ERROR] ChannelsService.getAllChannelMembers got an error while trying to get the channel members from offset ${offset}, ${loaded.length} already loaded`,
        rest,
      );
      return rest;
    }
    const channelMembers = [...loaded, ...rest];
    this.gotAllChannelMembers$.next({ channelMembers, channelId });
    return channelMembers;
  }

  /** Users who can still be invited. */
  availableInvites(options: InviteCandidates = {}): Observable<User[] | ApiError> {
    const { search = '', limit = 100, offset, channelId, sorting = [SortingEnum.firstNameAsc] } = options;
    return this.call(
      '/channels/availableInvites',
      {
        limit,
        offset,
        search,
        sorting: json(sorting),
        channel_id: channelId,
        group_ids: jsonIfGiven(options.groupIds),
        status: jsonIfGiven(options.status),
      },
      (p) => listOf(User, required(p.success)),
    );
  }

  /** The invitations that the user received. */
  listInvites(companyId?: number | null, offset = 0, limit = 10): Observable<ChannelInvite[] | ApiError> {
    const read = (p: Json) => listOf(ChannelInvite, p?.invites);
    return this.call('/channels/list_invites', { company_id: companyId, limit, offset }, read, {
      emptyPayload: true,
    });
  }

  /** Creates a channel and then sets its image; without the image it is still created. */
  create(wanted: NewChannel): Observable<Chat | ApiError> {
    return inSteps(async () => {
      const uniqueIdentifier = this.keys.newUniqueIdentifier();
      const ownKey = await this.keys.forCreator(wanted.type, uniqueIdentifier);
      // Without the creator's copy the channel would be open to nobody, or worse, not encrypted.
      if (ownKey && !ownKey.key) return keysMissing();
      const created = await firstValueFrom(
        this.call('/channels/create', this.creationForm(wanted, uniqueIdentifier, ownKey), channel, {
          session: 'none',
          log: !wanted.image,
        }),
      );
      if (created instanceof ApiError || !wanted.image) return created;
      const withImage = await firstValueFrom(this.setImage(created, wanted.image));
      if (!(withImage instanceof ApiError)) return withImage;
      this.showSetImgErrorModal(withImage);
      return created;
    });
  }

  edit(channelId: number, companyId: number, changes: ChannelChanges): Observable<Chat | ApiError> {
    const { name, description, writable, visible, inviteable, messageTtl } = changes;
    return this.call(
      '/channels/edit',
      {
        channel_id: channelId,
        company_id: companyId,
        channel_name: name,
        description,
        writable,
        visible,
        inviteable,
        password: changes.password || null,
        password_repeat: changes.passwordRepeat || null,
        show_activities: changes.showActivities,
        show_membership_activities: changes.showMembershipActivities,
        mx_room_identifier: changes.mxRoomIdentifier || null,
        disclaimer: changes.disclaimer,
        message_ttl: this.session.company?.settings?.channel_message_ttl_enabled ? messageTtl : null,
      },
      channel,
    );
  }

  setImage({ id, image }: Pick<Chat, 'id' | 'image'>, imgBase64: string): Observable<Chat | ApiError> {
    return this.call('/channels/setImage', { channel_id: id, imgBase64 }, channel).pipe(
      orDone(
        () => this.infos(id),
        (latest) => latest.image !== image,
      ),
    );
  }

  rename(channelId: number, name: string): Observable<true | ApiError> {
    return this.call('/channels/rename', { channel_id: channelId, channel_name: name }, (p) =>
      holds(p.channel),
    );
  }

  editDescription(channelId: number, description: string): Observable<Chat | ApiError> {
    return this.call('/channels/editDescription', { channel_id: channelId, description }, channel);
  }

  editPassword(channelId: number, password: string): Observable<true | ApiError> {
    return this.call('/channels/editPassword', { password, channel_id: channelId }, success);
  }

  changePermission(channelId: number, writable: WritableEnum): Observable<Chat | ApiError> {
    return this.call('/channels/changePermissions', { channel_id: channelId, writable }, channel);
  }

  setUserWritePermissions(
    channelId: number,
    users: readonly User[],
    writable: boolean,
  ): Observable<Chat | ApiError> {
    const ids = json(users.map(({ id }) => id));
    return this.call(
      '/channels/setUserWritePermissions',
      { channel_id: channelId, users: ids, writable },
      channel,
    );
  }

  delete(channelId: number): Observable<true | ApiError> {
    return this.call('/channels/delete', { channel_id: channelId }, success);
  }

  acceptDisclaimer(channelId: number): Observable<true | ApiError> {
    return this.call('/channels/accept_disclaimer', { channel_id: channelId }, success);
  }

  checkChannelForUpgrade(channelId: number): Observable<boolean | ApiError> {
    return this.call('/channels/encryptionUpgradeAvailable', { channel_id: channelId }, (p) =>
      flag(p.shouldUpgrade),
    );
  }

  /**
   * Gives a channel a fresh key; its complete member list must be loaded. Nothing is sent unless every member
   * gets a copy; false when the user cancels.
   */
  upgradeChannelEncryption(chat: Chat, lifetime = CHAT_KEY_LIFETIME): Observable<boolean | ApiError> {
    return inSteps(async () => {
      const copies = await this.keys.forAllAnew(chat, lifetime);
      if (!Array.isArray(copies)) return copies;
      const fields = { channel_id: chat.id, users: json(copies) };
      return firstValueFrom(this.call('/channels/upgradeChannelEncryption', fields, success));
    });
  }

  join(channelId: number, password = ''): Observable<Chat | ApiError> {
    return this.call('/channels/join', { channel_id: channelId, password }, channel);
  }

  leave(channelId: number): Observable<true | ApiError> {
    return this.call('/channels/quit', { channel_id: channelId }, success);
  }

  removeUser(channelId: number, userId: number): Observable<Chat | ApiError> {
    return this.call('/channels/removeUser', { channel_id: channelId, user_id: userId }, channel);
  }

  addManagerStatus(channelId: number, userId: number): Observable<Chat | ApiError> {
    return this.call('/channels/addModeratorStatus', { channel_id: channelId, user_id: userId }, channel);
  }

  removeManagerStatus(channelId: number, userId: number): Observable<Chat | ApiError> {
    return this.call('/channels/removeModeratorStatus', { channel_id: channelId, user_id: userId }, channel);
  }

  /** Hands a channel with a key on to the invited users at once; false when the user cancels. */
  createChannelInvite(
    chat: Chat,
    people: readonly User[],
    text: string,
    lifetime = CHAT_KEY_LIFETIME,
  ): Observable<boolean | ApiError> {
    return inSteps(async () => {
      const copies = await this.keys.forInvited(chat, people, lifetime);
      if (!Array.isArray(copies)) return copies;
      const fields = { channel_id: chat.id, users: json(copies), text };
      return firstValueFrom(this.call('/channels/createInvite', fields, success));
    });
  }

  acceptInvite(inviteId: number): Observable<true | ApiError> {
    return this.call('/channels/acceptInvite', { invite_id: inviteId }, success);
  }

  declineInvite(inviteId: number): Observable<true | ApiError> {
    return this.call('/channels/declineInvite', { invite_id: inviteId }, success);
  }

  /** Lets a user in, with their copy of the channel's key if the channel has one; false when the user cancels. */
  confirmMembershipRequest(
    channelId: number,
    uniqueIdentifier: string,
    wrappedKey: string | null | undefined,
    user: User,
  ): Observable<boolean | ApiError> {
    return inSteps(async () => {
      const copy = wrappedKey ? await this.keys.forAdmitted(user, wrappedKey, uniqueIdentifier) : null;
      if (copy === false || copy instanceof ApiError) return copy;
      const fields = { channel_id: channelId, user_id: user.id, key: copy?.key, signature: copy?.signature };
      return firstValueFrom(this.call('/channels/confirmMembershipRequest', fields, success));
    });
  }

  declineMembershipRequest(channelId: number, userId: number): Observable<true | ApiError> {
    return this.call(
      '/channels/declineMembershipRequest',
      { channel_id: channelId, user_id: userId },
      success,
    );
  }

  createWebhook(
    channelId: number,
    name: string,
    template?: string | null,
  ): Observable<ChannelWebhook | ApiError> {
    const fields = { channel_id: channelId, name, template };
    const read = (p: Json) => required(model(ChannelWebhook, p.webhook));
    return this.call('/channels/createWebhook', fields, read, unlogged);
  }

  listWebhooks(channelId: number, limit: number, offset: number): Observable<ChannelWebhook[] | ApiError> {
    const fields = { channel_id: channelId, limit, offset };
    return this.call('/channels/listWebhooks', fields, (p) => listOf(ChannelWebhook, p.webhooks), unlogged);
  }

  editWebhook(
    webhookId: number,
    template: string | null | undefined,
    name: string,
  ): Observable<true | ApiError> {
    return this.call('/channels/editWebhook', { webhook_id: webhookId, template, name }, success);
  }

  deleteWebhook(webhookId: number): Observable<true | ApiError> {
    return this.call('/channels/deleteWebhook', { webhook_id: webhookId }, success);
  }

  listCollaboards(channelId: number): Observable<CollaboardLink[] | ApiError> {
    return this.call('/collaboard/list', { channel_id: channelId }, (p) =>
      listOf(CollaboardLink, p.collaboard_links),
    );
  }

  createCollaboard(channelId: number, link: string, name: string): Observable<CollaboardLink | ApiError> {
    return this.call('/collaboard/create', { channel_id: channelId, link, name }, (p) =>
      required(model(CollaboardLink, p.collaboard_link)),
    );
  }

  editCollaboard(linkId: number, name: string): Observable<true | ApiError> {
    return this.call('/collaboard/edit', { collaboard_link_id: linkId, name }, success);
  }

  deleteCollaboard(linkId: number): Observable<true | ApiError> {
    return this.call('/collaboard/delete', { collaboard_link_id: linkId }, success);
  }

  openCollaboard(link: CollaboardLink): void {
    this.openCollaboard$.next(link);
  }

  closeCollaboard(): void {
    this.openCollaboard$.next(null);
  }

  /** Tells that the server did not keep a channel's image. */
  showSetImgErrorModal(error: ApiError): void {
    void this.globalDialogMessageService.showNotice(
      DialogMessageKind.error,
      error.isUnanswered ? 'globalError.NoAnswer.title' : 'globalError.ChannelSaveImage.title',
      this.reasonForNoImage(error),
    );
  }

  /** Translation key. */
  reasonForNoImage({ isUnanswered, shortMessage }: ApiError): string {
    const refusal = shortMessage === ServerErrorCode.DataTooLarge ? 'toBig' : 'general';
    return `globalError.ChannelSaveImage.message.${isUnanswered ? 'noAnswer' : refusal}`;
  }

  private get companyId(): number | undefined {
    return this.session.company?.id;
  }

  private creationForm(wanted: NewChannel, uniqueIdentifier: string, ownKey: ChatKeyEntry | null) {
    const {
      type,
      writable = WritableEnum.All,
      visible = false,
      inviteable = ChannelInvitePermission.All,
    } = wanted;
    const {
      showActivities = true,
      showMembershipActivities = true,
      cryptoProperties = new CryptoProperties(),
    } = wanted;
    return {
      unique_identifier: uniqueIdentifier, // this path wants it before the session's fields
      client_key: this.session.clientSecret,
      device_id: this.session.deviceId,
      channel_name: wanted.name,
      company: this.companyId,
      password: wanted.password || null,
      password_repeat: wanted.passwordRepeat || null,
      description: wanted.description,
      type,
      visible,
      writable,
      encryption_key: ownKey?.key,
      encryption_key_signature: ownKey?.signature,
      inviteable,
      show_activities: showActivities,
      show_membership_activities: showMembershipActivities,
      crypto_properties: type === ChannelTypeEnum.Encrypted ? json(cryptoProperties) : null,
      mx_room_identifier: wanted.mxRoomIdentifier || null,
      disclaimer: wanted.disclaimer,
      message_ttl: wanted.messageTtl,
    };
  }
}
