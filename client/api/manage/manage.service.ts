import { Injectable } from '@angular/core';
import { ChannelStatistics } from '@core/models/chats/channel-extensions';
import { Chat } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { SortingEnum } from '@core/models/sorting';
import { MarketplaceModule, MarketplaceModuleTexts } from '@core/models/company/marketplace-module';
import { integer, listOf, model, type Json } from '@core/models/reading';
import { FederationServer } from '@core/models/server/server-administration';
import { ShareLink, type ShareLinkDetails } from '@core/models/files/share-link';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { RetryStrategy } from '@core/request/base-api.service';
import { json, jsonUnlessAbsent } from '@core/request/form';
import type { Observable } from 'rxjs';
import { ManagePeople } from './manage-people';
import type {
  AuditLogEntry,
  AuditLogPaging,
  ManagedChannelChanges,
  ManagedChannelListing,
  ManagedChannelMembers,
  NewManagedChannel,
} from './manage-records';
import { done, success } from '../success';

const channel = (payload: Json) => required(model(Chat, payload.channel));

/** What an organisation's administrator does, to people (the base class), to channels and to the rest. */
@Injectable({ providedIn: 'root' })
export class ManageService extends ManagePeople {
  getChannels(companyId: number, options: ManagedChannelListing = {}): Observable<Chat[] | ApiError> {
    const { offset, limit, search, sorting, visible, types, excludeIds } = options;
    return this.call(
      '/manage/list_channels',
      {
        company_id: companyId,
        offset: excludeIds ? null : offset,
        limit,
        search,
        sorting: jsonUnlessAbsent(sorting),
        visible,
        type: jsonUnlessAbsent(types),
        exclude_ids: jsonUnlessAbsent(excludeIds),
      },
      (p) => listOf(Chat, p.channels),
    );
  }

  getChannelsCount(companyId: number): Observable<number | ApiError> {
    return this.call('/manage/get_channel_count', { company_id: companyId }, (p) =>
      required(integer(p.count_channels)),
    );
  }

  getChannelStatics(companyId: number, channelId: number): Observable<ChannelStatistics | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId };
    return this.call('/manage/get_channel_statistics', fields, (p) =>
      required(model(ChannelStatistics, p.statistics)),
    );
  }

  /** Refused with "too_many_users" for a channel of all users; `data` then holds the limit. */
  createChannel(companyId: number, data: NewManagedChannel): Observable<Chat | ApiError> {
    return this.call(
      '/manage/create_channel',
      {
        company_id: companyId,
        channel_name: data.name,
        password: data.password,
        password_repeat: data.passwordRepeat,
        description: data.description,
        type: data.type,
        visible: data.visible,
        writable: data.writable,
        inviteable: data.inviteable,
        show_membership_activities: data.showMembershipActivities,
        can_leave: data.canLeave,
      },
      channel,
      { keepData: true },
    );
  }

  editChannel(
    companyId: number,
    channelId: number,
    changes: ManagedChannelChanges,
  ): Observable<Chat | ApiError> {
    return this.call(
      '/manage/edit_channel',
      {
        company_id: companyId,
        channel_id: channelId,
        channel_name: changes.name,
        description: changes.description,
        writable: changes.writable,
        visible: changes.visible,
        password: changes.password,
        password_repeat: changes.passwordRepeat,
        inviteable: changes.inviteable,
        type: changes.type,
        show_activities: changes.showActivities,
        show_membership_activities: changes.showMembershipActivities,
        message_ttl: changes.messageTtl,
      },
      channel,
    );
  }

  setChannelImage(companyId: number, channelId: number, imgBase64: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, imgBase64 };
    return this.call('/manage/set_channel_image', fields, success);
  }

  setChannelsVisibility(
    companyId: number,
    channelIds: readonly number[],
    visible: boolean,
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_ids: json(channelIds), visible };
    return this.call('/manage/set_channels_visibility', fields, success);
  }

  deleteChannel(companyId: number, channelId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId };
    return this.call('/manage/delete_channel', fields, done, { emptyPayload: true });
  }

  listChannelMembers(
    companyId: number,
    channelId: number,
    options: ManagedChannelMembers = {},
  ): Observable<User[] | ApiError> {
    const { offset = 0, limit = 100, filter, search } = options;
    const { sorting = [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc] } = options;
    return this.call(
      '/manage/list_channel_members',
      {
        company_id: companyId,
        channel_id: channelId,
        limit,
        offset,
        filter: filter || null,
        sorting: json(sorting),
        search,
      },
      (p) => listOf(User, p.members),
    );
  }

  setChannelModeratorStatus(
    companyId: number,
    channelId: number,
    userIds: readonly number[],
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, user_ids: json(userIds) };
    return this.call('/manage/set_channel_moderator_status', fields, success);
  }

  removeChannelModeratorStatus(
    companyId: number,
    channelId: number,
    userIds: readonly number[],
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, user_ids: json(userIds) };
    return this.call('/manage/remove_channel_moderator_status', fields, success);
  }

  /** What a public link, given as typed, leads to. */
  getShareLinkDetails(shareLink: string): Observable<ShareLinkDetails | ApiError> {
    return this.call(
      '/manage/get_sharelink_details',
      { share_link: shareLink },
      (p) => ({
        share: required(model(ShareLink, p.share)),
        sharedFiles: listOf(CloudFile, required(p.share_files)),
      }),
      // Whoever knows a link's address may open it.
      { retry: RetryStrategy.RetryOnly, log: ['share_link', 'url'] },
    );
  }

  listFederationServers(companyId: number): Observable<FederationServer[] | ApiError> {
    return this.call('/manage/list_federation_servers', { company_id: companyId }, (p) =>
      listOf(FederationServer, Object.values(p.federation_servers ?? {})),
    );
  }

  addFederationServer(companyId: number, serverUrl: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, server_url: serverUrl };
    return this.call('/manage/add_federation_server', fields, success);
  }

  removeFederationServer(companyId: number, serverUrl: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, server_url: serverUrl };
    return this.call('/manage/remove_federation_server', fields, success);
  }

  listMarketplaceModules(companyId: number, language: string): Observable<MarketplaceModule[] | ApiError> {
    return this.call('/manage/list_marketplace_modules', { company_id: companyId, language }, (p) =>
      listOf(MarketplaceModule, required(p.modules)),
    );
  }

  getMarketplaceToolTexts(
    companyId: number,
    moduleId: number,
    language: string,
  ): Observable<MarketplaceModuleTexts | ApiError> {
    const fields = { company_id: companyId, module_id: moduleId, language };
    return this.call('/manage/get_marketplace_module_texts', fields, (p) =>
      required(new MarketplaceModuleTexts(moduleId).deserialize(p.texts)),
    );
  }

  activateMarketplaceModule(moduleId: number, companyId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, module_id: moduleId };
    return this.call('/manage/activate_marketplace_module', fields, success);
  }

  deactivateMarketplaceModule(moduleId: number, companyId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, module_id: moduleId };
    return this.call('/manage/deactivate_marketplace_module', fields, success);
  }

  /** Across all organisations that the user may look into. */
  listAuditLog(paging: AuditLogPaging): Observable<AuditLogEntry[] | ApiError> {
    return this.call(
      '/manage/list_auditlog',
      {
        time_from: paging.from,
        time_to: paging.to,
        category: json(paging.categories),
        sorting: json(paging.sorting),
        offset: paging.offset,
        limit: paging.limit,
      },
      (p) => required<AuditLogEntry[]>(p.auditlog),
    );
  }
}
