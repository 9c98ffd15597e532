export { GroupExpansionService } from '../members/group-expansion.service';
