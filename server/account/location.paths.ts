import { path } from '../kernel/path';

/** Nobody can tell from a connection within one network where on earth it comes from. */
path('/location/get', {}, () => ({ location: null }));
