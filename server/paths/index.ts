// Importing a file registers its paths.
import './auth';
