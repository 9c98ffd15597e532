/**
 * Finds keys that the code uses but nobody wrote, and texts that nothing uses.
 *
 * A key is any dotted string that begins like a known one, or that is piped into `translate`. Template literals are
 * expanded by their types, so `prefix.${name}` is checked for every value that `name` can have. Where that is any
 * string, at least one text must match.
 */
import { existsSync, readFileSync } from 'node:fs';
import ts from 'typescript';
import { filesIn, readTexts } from './sources';

/** Stands for a part of a key that is only known at run time. */
const ANY = '*';
const KEY = /^[\w-]+(\.[\w{}*-]*)+$/;

const texts = readTexts();
const keys = [...texts.keys()];
const namespaces = new Set(keys.map((key) => key.split('.')[0]));
const unused = new Set(keys);
const faults = new Set<string>();

function use(file: string, key: string, isCertain = false): void {
  if (texts.has(key)) return void unused.delete(key);
  if (!isCertain && !(KEY.test(key) && namespaces.has(key.split('.')[0]))) return;
  if (key.includes(ANY)) {
    const pattern = new RegExp(`^${key.replace(/[.{}]/g, '\\$&').replaceAll(ANY, '.*')}$`);
    const matches = keys.filter((known) => pattern.test(known));
    for (const match of matches) unused.delete(match);
    if (matches.length) return;
  } else if (!isCertain && keys.some((known) => known.startsWith(key))) return; // a prefix, completed elsewhere
  faults.add(`${file}: "${key}" has no text`);
}

function scanTemplate(file: string, html: string): void {
  for (const [, key, plus, pipe] of html.matchAll(/'([\w.-]+)'(?=(\s*\+)?(\s*\|\s*\w*[tT]ranslate)?)/g))
    use(file, plus ? key + ANY : key, !!pipe);
  for (const [, key] of html.matchAll(/\s[\w-]+="([\w.-]+)"/g)) use(file, key);
}

const isConcatenation = (node: ts.Node): node is ts.BinaryExpression =>
  ts.isBinaryExpression(node) && node.operatorToken.kind === ts.SyntaxKind.PlusToken;

const isBuiltString = (node: ts.Node): node is ts.Expression =>
  isConcatenation(node) || (ts.isTemplateExpression(node) && !/\s/.test(node.head.text));

function valuesOf(node: ts.Expression, checker: ts.TypeChecker): string[] {
  if (ts.isTemplateExpression(node))
    return node.templateSpans.reduce(
      (starts, { expression, literal }) =>
        starts.flatMap((start) => valuesOf(expression, checker).map((value) => start + value + literal.text)),
      [node.head.text],
    );
  if (isConcatenation(node))
    return valuesOf(node.left, checker).flatMap((left) =>
      valuesOf(node.right, checker).map((right) => left + right),
    );
  const type = checker.getTypeAtLocation(node);
  return (type.isUnion() ? type.types : [type]).map((one) => (one.isStringLiteral() ? one.value : ANY));
}

function scanSource(source: ts.SourceFile, file: string, checker: ts.TypeChecker): void {
  const visit = (node: ts.Node): void => {
    if (ts.isImportDeclaration(node)) return;
    if (ts.isStringLiteralLike(node)) {
      const isTemplate = ts.isPropertyAssignment(node.parent) && node.parent.name.getText() === 'template';
      if (isTemplate) scanTemplate(file, node.text);
      else use(file, node.text);
    } else if (isBuiltString(node)) {
      for (const key of valuesOf(node, checker)) use(file, key);
    }
    ts.forEachChild(node, visit);
  };
  visit(source);
}

// The gallery brings its own sample texts.
const files = filesIn('client').filter((file) => !/\.spec\.ts$|\/testing\/|\/gallery\//.test(file));
const scripts = files.filter((file) => file.endsWith('.ts'));
const { config } = ts.readConfigFile('tsconfig.client.json', ts.sys.readFile);
const program = ts.createProgram(
  scripts,
  ts.parseJsonConfigFileContent(config, ts.sys, process.cwd()).options,
);
const checker = program.getTypeChecker();
for (const file of scripts) scanSource(program.getSourceFile(file)!, file, checker);
for (const file of files) if (file.endsWith('.html')) scanTemplate(file, readFileSync(file, 'utf8'));
for (const [key, { file, en, de, ar }] of texts)
  if (key.endsWith('.fileName.source'))
    for (const name of new Set([en, de, ar]))
      if (!existsSync(`assets/pdf/${name}.pdf`))
        faults.add(`${file}: "${key}" names "${name}", which is no document`);
for (const key of unused) faults.add(`${texts.get(key)!.file}: "${key}" is not used`);

for (const fault of faults) console.error(fault);
console.log(`${keys.length} texts, ${keys.length - unused.size} of them used, ${faults.size} faults`);
process.exitCode = faults.size ? 1 : 0;
