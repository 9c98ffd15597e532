// An ApiError is an object, so "if (result)" takes a refusal for success. Compare with true or test for ApiError.
import { ESLintUtils } from '@typescript-eslint/utils';

const names = (type) =>
  (type.isUnion() ? type.types : [type]).map((part) => part.symbol?.name ?? part.aliasSymbol?.name);

export default {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const services = ESLintUtils.getParserServices(context);
    const test = (node) => {
      if (!node) return;
      if (node.type === 'LogicalExpression') return; // its operands are visited on their own
      if (node.type === 'UnaryExpression' && node.operator === '!') return;
      const type = services.getTypeAtLocation(node);
      if (type.isUnion() && names(type).includes('ApiError'))
        context.report({
          node,
          message: 'A failed call is an ApiError, which is truthy: compare with true or use instanceof.',
        });
    };
    return {
      IfStatement: (node) => test(node.test),
      ConditionalExpression: (node) => test(node.test),
      WhileStatement: (node) => test(node.test),
      LogicalExpression: (node) => node.operator !== '??' && test(node.left),
      'UnaryExpression[operator="!"]': (node) => test(node.argument),
    };
  },
};
