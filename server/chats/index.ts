/*
 * Loads the request handlers through imports that run for their effect, and exports the chat
 * tables as a domain.
 */
import type { Domain } from '../kernel/domain';
import { chatTables } from './tables';
import './conversations.paths';
import './keys.paths';
import './locations.paths';
import './marks.paths';
import './messages.paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof chatTables> {}
}

export const domain: Domain = { tables: chatTables };
