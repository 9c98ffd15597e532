/*
 * Importing the two path modules registers the channel endpoints as a side effect.
 */
import type { Domain } from '../kernel/domain';
import './members.paths';
import './paths';

export const domain: Domain = {};
