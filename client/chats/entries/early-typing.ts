export { EarlyTypingService } from '../composer/early-typing.service';
