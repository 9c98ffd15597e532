/*
 * Manages broadcast lists, their members and the messages sent to them. Each method makes one
 * request and keeps nothing, so a caller who shows a list has to update or reload it after a
 * change. Ids of members and files travel as JSON text. Where a record is expected, its absence is
 * an error, while the reading of several goes through `listOf`.
 */
import { Injectable } from '@angular/core';
import { SortingEnum } from '@core/models/sorting';
import { Message, MessageMetaInfo } from '@core/models/chats/message';
import { listOf, model } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json, jsonIfGiven } from '@core/request/form';
import type { Observable } from 'rxjs';
import { BroadcastList } from './broadcast-list';
import { holds, success } from '../success';

/**
 * Narrows down what `content` fetches; whatever is left out is up to the server, except for
 * `fields` and `onlyWithFiles`, which have defaults.
 */
export interface BroadcastPaging {
  limit?: number;
  offset?: number;
  /** A date, or unix seconds. */
  since?: Date | number | null;
  /**
   * Takes the same forms as `since`; the two are sent as `before_timestamp` and `timestamp`.
   */
  before?: Date | number | null;
  fields?: readonly string[];
  onlyWithFiles?: boolean;
}

/** Lists of recipients who each get the message on their own. */
@Injectable({ providedIn: 'root' })
export class BroadcastsService extends BaseApiService {
  list(): Observable<BroadcastList[] | ApiError> {
    return this.call('/broadcast/list', {}, (p) => listOf(BroadcastList, p.lists));
  }

  create(name: string, memberIds: readonly number[]): Observable<BroadcastList | ApiError> {
    return this.call('/broadcast/create', { name, members: json(memberIds) }, (p) =>
      required(model(BroadcastList, p.list)),
    );
  }

  rename(listId: number, name: string): Observable<true | ApiError> {
    // The answer to a renaming carries the list itself, so that is what gets checked, where
    // deleting, adding and removing use `success`.
    return this.call('/broadcast/rename', { list_id: listId, name }, (p) => holds(p.list));
  }

  delete(listId: number): Observable<true | ApiError> {
    return this.call('/broadcast/delete', { list_id: listId }, success);
  }

  /**
   * Sends just the people to add, not the whole membership.
   */
  add(listId: number, memberIds: readonly number[]): Observable<true | ApiError> {
    return this.call('/broadcast/add', { list_id: listId, members: json(memberIds) }, success);
  }

  remove(listId: number, memberIds: readonly number[]): Observable<true | ApiError> {
    return this.call('/broadcast/remove', { list_id: listId, members: json(memberIds) }, success);
  }

  listMembers(
    listId: number,
    sorting: readonly SortingEnum[] = [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc],
  ): Observable<User[] | ApiError> {
    // The order of `sorting` counts: by default people are sorted by first name, and those who
    // share one by last name.
    return this.call('/broadcast/list_members', { list_id: listId, sorting: json(sorting) }, (p) =>
      listOf(User, p.list_members),
    );
  }

  /** The messages sent to a list. */
  content(listId: number, options: BroadcastPaging = {}): Observable<Message[] | ApiError> {
    // The defaults replace undefined only, so a null in `since` or `before` is passed on as null.
    const { limit, offset, since, before, fields = [], onlyWithFiles = false } = options;
    return this.call(
      '/broadcast/content',
      {
        list_id: listId,
        offset,
        limit,
        timestamp: since,
        before_timestamp: before,
        fields,
        only_messages_having_files: onlyWithFiles,
      },
      (p) => listOf(Message, p.messages),
    );
  }

  /** The ids are those of files already uploaded. */
  send(
    listId: number,
    text: string,
    fileIds: readonly number[] = [],
    metaInfo?: MessageMetaInfo | null,
  ): Observable<Message | ApiError> {
    // `metaInfo` is turned to JSON only if there is any, whereas `files` is always sent, as an
    // empty array when no file is attached. The answer must hold the new message, or the result is
    // an `ApiError`.
    return this.call(
      '/broadcast/send',
      { list_id: listId, text, files: json(fileIds), metainfo: jsonIfGiven(metaInfo) },
      (p) => required(model(Message, p.message)),
    );
  }
}
