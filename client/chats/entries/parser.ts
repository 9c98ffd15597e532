export { ParserService, hasMarks } from '../message-view/text/parser.service';
