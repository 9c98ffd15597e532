/*
 * Answers requests for the server configuration with fixed values, except that both addresses are
 * the origin passed in.
 */
import { openPath } from '../kernel/path';

openPath('/auth/get_server_config', {}, ({ origin }) => ({
  config: {
    base_url: origin,
    push_url: origin,
    webapp_path: '',
    voip: null,
    external_push_services: false,
    list_activated_users_only: true,
    supported_auth_methods: ['regular'],
    mx_server_name: 'localhost',
    sync_rate_limits: null,
  },
}));
