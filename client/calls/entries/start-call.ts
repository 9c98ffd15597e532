export { CallType } from '../engine/call-enums';
export { CallHandlingService } from '../engine/call-handling.service';
export { injectMayCall } from '../may-call';
