import type { Domain } from '../kernel/domain';
import { addMemberStates } from './members.demo';
import './attributes.paths';
import './groups.paths';
import './paths';
import './roles.paths';
import './statuses.paths';
import './settings.paths';
import './users.paths';

export const domain: Domain = { demo: addMemberStates };
