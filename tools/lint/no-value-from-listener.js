// Angular cancels the browser's own action of an event whose listener yields false: a link no longer opens, and a key
// types nothing. So a listener in a template, or on a component's host, yields nothing that can be false.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  Binary,
  Call,
  Chain,
  Conditional,
  ImplicitReceiver,
  LiteralPrimitive,
  NonNullAssert,
  parseTemplate,
  ParenthesizedExpression,
  ParsedEventType,
  PropertyRead,
  SafePropertyRead,
  TmplAstRecursiveVisitor,
  tmplAstVisitAll,
  VoidExpression,
} from '@angular/compiler';
import { ESLintUtils } from '@typescript-eslint/utils';
import ts from 'typescript';

/**
 * One walk gathers the listeners and the declared names, and check() tests the listeners only
 * after it, so a name declared further down still counts. The names form one set for the whole
 * template: a variable declared in one block hides a member of that name everywhere in it.
 */
class Listeners extends TmplAstRecursiveVisitor {
  found = [];
  /** Names that the template declares, which hide members of the class. */
  locals = new Set(['$event']);

  /**
   * Two-way bindings and other kinds of event are left out.
   */
  visitBoundEvent(event) {
    if (event.type === ParsedEventType.Regular) this.found.push(event);
  }
  visitVariable({ name }) {
    this.locals.add(name);
  }
  visitReference({ name }) {
    this.locals.add(name);
  }
  visitLetDeclaration({ name }) {
    this.locals.add(name);
  }
}

/** Whether an expression of a template can be false, as far as its form and the types of the class tell. */
function canBeFalse(expression, typeOf) {
  // The parser wraps a handler in a node that keeps its source text, with the tree in `ast`. Inner
  // nodes have no wrapper and are taken as they are.
  const value = expression.ast ?? expression;
  const again = (inner) => canBeFalse(inner, typeOf);
  if (value instanceof VoidExpression) return false;
  if (value instanceof LiteralPrimitive) return value.value === false;
  // Of several statements the last gives the result: `open = false; load()` depends on the return
  // type of load() alone.
  if (value instanceof Chain) return again(value.expressions.at(-1));
  if (value instanceof ParenthesizedExpression || value instanceof NonNullAssert)
    return again(value.expression);
  if (value instanceof Conditional) return again(value.trueExp) || again(value.falseExp);
  // An assignment yields its right side, so `open = false` is reported and `open = true` is not,
  // though both write to a boolean. This has to come before the look at types.
  if (value instanceof Binary && Binary.isAssignmentOperation(value.operation)) return again(value.right);
  // TypeScript holds `boolean` as the union of `true` and `false`, so looking for the literal
  // `false` among the parts finds both forms.
  const type = typeOf(value);
  if (type)
    return (type.isUnion() ? type.types : [type]).some(
      ({ flags, intrinsicName }) => flags & ts.TypeFlags.BooleanLiteral && intrinsicName === 'false',
    );
  // Without a type, a call or a plain read gets the benefit of the doubt. Other forms that reach
  // this line, such as `!open` or `a && b`, count as possibly false.
  return !(value instanceof Call || value instanceof PropertyRead);
}

export default {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const services = ESLintUtils.getParserServices(context);
    const checker = services.program.getTypeChecker();

    /** What a component emits has no action of the browser's. */
    const isBrowserEvent = (name, node) =>
      checker
        .getSymbolsInScope(node, ts.SymbolFlags.Interface)
        .some(
          (symbol) =>
            symbol.name === 'WindowEventMap' && checker.getDeclaredTypeOfSymbol(symbol).getProperty(name),
        );

    function check(node, template, file) {
      const { nodes } = parseTemplate(template, file, { preserveWhitespaces: true });
      const listeners = new Listeners();
      tmplAstVisitAll(listeners, nodes);
      const owner = services.esTreeNodeToTSNodeMap.get(node);
      // Resolves a chain from its left end: for `form.reset()` it takes the class, then the type
      // of `form`, then that of `reset`, then what its signature returns. Any step that cannot be
      // resolved makes the whole undefined, which canBeFalse() handles by form.
      const typeOf = (value) => {
        if (value instanceof Call) {
          const called = typeOf(value.receiver);
          // Null and undefined are stripped first, so an optional method still has its signature.
          // Of overloads, the first one decides.
          const signature = called && checker.getNonNullableType(called).getCallSignatures()[0];
          return signature?.getReturnType();
        }
        if (!(value instanceof PropertyRead || value instanceof SafePropertyRead)) return undefined;
        // A bare name has an implicit receiver, which stands for the instance of the class unless
        // the template declares that name itself.
        const isOwn = value.receiver instanceof ImplicitReceiver;
        if (isOwn && listeners.locals.has(value.name)) return undefined;
        const receiver = isOwn ? checker.getTypeAtLocation(owner) : typeOf(value.receiver);
        const property = receiver && checker.getNonNullableType(receiver).getProperty(value.name);
        return property && checker.getTypeOfSymbolAtLocation(property, owner);
      };
      // A key filter is cut off before the lookup: `keydown.enter` is looked up as `keydown`.
      for (const { handler, name, handlerSpan } of listeners.found)
        if (canBeFalse(handler, typeOf) && isBrowserEvent(name.split('.')[0], owner))
          context.report({
            node: node.id ?? node,
            message: `(${name})="${handler.source}" in ${file}:${handlerSpan.start.line + 1} may yield false, which cancels what the browser does.`,
          });
    }

    return {
      ClassDeclaration(node) {
        const decorator = node.decorators.find(({ expression }) =>
          ['Component', 'Directive'].includes(expression.callee?.name),
        );
        const properties = decorator?.expression.arguments[0]?.properties ?? [];
        const valueOf = (name) => properties.find(({ key }) => key?.name === name)?.value;
        // Takes a string literal, or the fixed pieces of a template literal without its
        // interpolations. Anything else, such as a constant's name, gives undefined, and a
        // template given that way is skipped.
        const textOf = (value) =>
          value?.value ?? value?.quasis?.map(({ value: { cooked } }) => cooked).join('');
        const url = textOf(valueOf('templateUrl'));
        if (url) check(node, readFileSync(join(dirname(context.filename), url), 'utf8'), url);
        const template = textOf(valueOf('template'));
        if (template) check(node, template, 'template');
        // A host listener is put on a made-up element, so that `'(click)': 'open()'` is parsed
        // like a template. Double quotes are escaped because they would end the attribute early.
        for (const { key, value } of valueOf('host')?.properties ?? [])
          if (String(key?.value).startsWith('('))
            check(node, `<host ${key.value}="${textOf(value).replaceAll('"', '&quot;')}" />`, 'host');
      },
    };
  },
};
