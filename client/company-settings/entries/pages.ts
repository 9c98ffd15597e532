export { mayOpen } from '../pages';
