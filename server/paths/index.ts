// Importing a file registers its paths.
import './account';
import './auth';
import './company';
import './users';
