// Importing a file registers its paths.
import './account';
import './auth';
import './channel-members';
import './channels';
import './chat-keys';
import './company';
import './conversations';
import './device-keys';
import './folders';
import './links';
import './location';
import './messages';
import './notifications';
import './search';
import './user-keys';
import './users';
