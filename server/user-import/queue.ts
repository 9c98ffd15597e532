/*
 * Turns the waiting rows of an import, one after another, into members with the job's role and
 * their own groups and attributes. Rows and counters live in the state, and a row that fails is
 * dropped while the others go on.
 */
import { setImmediate } from 'node:timers/promises';
import type { Call } from '../kernel/path';
import { Refusal } from '../kernel/refusal';
import { setAttributeValues } from '../manage/attributes';
import { setGroupsOf } from '../manage/groups';
import { createMember } from '../manage/members';
import { requireGrantable } from '../people/authority';
import type { QueuedUserRecord, UserImportRecord } from './tables';

/** Between two batches the server answers everybody else. */
const BATCH_SIZE = 50;

type UserImport = Readonly<UserImportRecord>;

const running = new WeakSet<UserImport>();

/** Creates the users that still wait, unless that is under way already. */
export async function workOff(call: Call, job: UserImport): Promise<void> {
  if (running.has(job)) return;
  running.add(job);
  const { state } = call;
  for (const [index, row] of state.queuedUsersByImport.get(job.id).entries()) {
    // Index 0 waits too, so the caller gets control back before the first user is created.
    if (index % BATCH_SIZE === 0) await setImmediate();
    state.queuedUsers.delete(row.id);
    const isCreated = create(call, job, row);
    // Of 10 rows with one refused, both counters end at 9: equal counters mean that no row waits
    // any more.
    state.userImports.update(job, isCreated ? { created: job.created + 1 } : { queued: job.queued - 1 });
  }
}

function create(call: Call, { company_id, role_id }: UserImport, row: Readonly<QueuedUserRecord>): boolean {
  try {
    // Asked again for each row, since the rights may have changed while it waited.
    requireGrantable(call, company_id, [role_id]);
    const company = call.state.companies.get(company_id)!;
    const { membership } = createMember(call, company, { ...row, role_ids: [role_id] });
    setGroupsOf(call, membership, row.group_ids);
    setAttributeValues(call.state, membership, row.attributes);
    return true;
  } catch (error) {
    if (!(error instanceof Refusal)) console.error('A queued user could not be created', error);
    return false;
  }
}
