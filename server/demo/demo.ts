import { hashSync } from 'bcryptjs';
import { createCompany, createRole, createUser, join } from '../state/create';
import type { State } from '../state/state';

export interface DemoAccount {
  email: string;
  password: string;
  /** Opens the account's private keys; absent where the keys are still to be made. */
  keyPassword?: string;
  note?: string;
}

const PASSWORD = 'Sunny-Harbour-7';

export const demoAccounts: DemoAccount[] = [
  { email: 'mara.lindqvist@harbour.example', password: PASSWORD, note: 'manages the organisation' },
  { email: 'jonas.feld@harbour.example', password: PASSWORD },
];

/** Fills an empty server with an organisation to look around in. */
export function fillDemo(state: State): void {
  const password = hashSync(PASSWORD, 8);
  const mara = createUser(state, {
    first_name: 'Mara',
    last_name: 'Lindqvist',
    email: demoAccounts[0].email,
    password,
  });
  const jonas = createUser(state, {
    first_name: 'Jonas',
    last_name: 'Feld',
    email: demoAccounts[1].email,
    password,
  });
  const company = createCompany(state, { name: 'Harbour Works', manager_id: mara.id });
  const manager = createRole(state, company.id, 'Manager', [
    'create_channels',
    'create_conversations',
    'list_users',
    'admin_list_users',
  ]);
  const member = createRole(state, company.id, 'Member', [
    'create_channels',
    'create_conversations',
    'list_users',
  ]);
  join(state, company.id, mara.id, [manager.id]);
  join(state, company.id, jonas.id, [member.id]);
}
