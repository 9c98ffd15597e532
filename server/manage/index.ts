import type { Domain } from '../kernel/domain';
import './paths';
import './settings.paths';

export const domain: Domain = {};
