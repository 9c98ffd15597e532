export { ParserService } from '../message-view/text/parser.service';
