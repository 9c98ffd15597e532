/*
 * Loads the modules that register this area's request paths, and offers its demo members as a
 * domain.
 */
import type { Domain } from '../kernel/domain';
import { addMemberStates } from './members.demo';
import './attributes.paths';
import './channels.paths';
import './groups.paths';
import './paths';
import './roles.paths';
import './settings.paths';
import './share-links.paths';
import './statuses.paths';
import './users.paths';

export const domain: Domain = { demo: addMemberStates };
