/*
 * Serves the notices whose start has come, holding back those planned for a later day.
 */
import { unixNow } from '../kernel/clock';
import { text } from '../kernel/fields';
import { openPath } from '../kernel/path';

openPath('/auth/notices', { app_name: text }, ({ state }) => ({
  notices: state.notices.filter(({ added }) => added <= unixNow()),
}));
