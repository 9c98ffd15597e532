import type { Domain } from '../kernel/domain';
import { standInRoutes } from './stand-in';
import { whiteboardTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof whiteboardTables> {}
}

export const domain: Domain = {
  tables: whiteboardTables,
  routes: standInRoutes,
  demo({ state, userIds }) {
    const channel = state.channels.find(({ name }) => name === 'control-room')!;
    state.boardLinks.add({
      channel_id: channel.id,
      link: '/boards/seating-plan',
      name: 'Seating plan',
      created_by: userIds.get('ilse')!,
    });
  },
};
