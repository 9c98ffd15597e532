// Importing a file registers its paths.
import './account';
import './auth';
import './channel-members';
import './channels';
import './company';
import './conversations';
import './folders';
import './links';
import './messages';
import './notifications';
import './search';
import './users';
