/*
 * Importing the paths registers the statistics routes; the domain object itself stays empty.
 */
import type { Domain } from '../kernel/domain';
import './paths';

export const domain: Domain = {};
