/*
 * Importing the path modules registers them; the domain adds nothing else.
 */
import type { Domain } from '../kernel/domain';
import './location.paths';
import './paths';

export const domain: Domain = {};
