// The domains of the server, one line each. Their demo data is added in alphabetical order.
export { domain as account } from './account';
export { domain as auth } from './auth';
export { domain as channels } from './channels';
export { domain as chats } from './chats';
export { domain as company } from './company';
export { domain as deviceKeys } from './device-keys';
export { domain as files } from './files';
export { domain as keys } from './keys';
export { domain as links } from './links';
export { domain as manage } from './manage';
export { domain as notices } from './notices';
export { domain as notifications } from './notifications';
export { domain as people } from './people';
export { domain as pictures } from './pictures';
export { domain as search } from './search';
export { domain as shares } from './shares';
