/*
 * Sets the lint rules for the TypeScript of the whole project and adds stricter ones for the
 * Angular client and its templates. A file takes the settings of each block whose pattern it
 * matches, so client code gets the general rules and its own together.
 */
import js from '@eslint/js';
import angular from 'angular-eslint';
import prettier from 'eslint-config-prettier';
import tseslint from 'typescript-eslint';
import noTruthTest from './tools/lint/no-truth-test-on-results.js';
import noValueFromListener from './tools/lint/no-value-from-listener.js';
import layers from './tools/lint/layers.js';

/**
 * Makes a plugin of the project's own rules. The key under "plugins" and the names here form the
 * rule names, such as project/layers, so renaming one side needs the other.
 */
const project = {
  rules: { layers, 'no-truth-test-on-results': noTruthTest, 'no-value-from-listener': noValueFromListener },
};

/**
 * Rules that need types read them from the three listed tsconfig files, so a TypeScript file that
 * none of them includes fails to parse. Inline templates are handed on as HTML by the processor,
 * and so meet the template rules of the last block too.
 */
export default tseslint.config(
  { ignores: ['dist/', '.angular/', 'data/', 'node_modules/', 'assets/'] },
  {
    files: ['**/*.ts'],
    extends: [js.configs.recommended, ...tseslint.configs.recommended, prettier],
    plugins: { project },
    languageOptions: {
      parserOptions: {
        project: ['./tsconfig.spec.json', './tsconfig.workers.json', './tsconfig.node.json'],
        tsconfigRootDir: import.meta.dirname,
      },
    },
    rules: {
      'project/layers': 'error',
      'project/no-truth-test-on-results': 'error',
      '@typescript-eslint/no-floating-promises': [
        'error',
        {
          allowForKnownSafeCalls: [
            { from: 'package', package: 'node:test', name: ['test', 'describe', 'it'] },
          ],
        },
      ],
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: false }],
      '@typescript-eslint/no-explicit-any': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      '@typescript-eslint/no-empty-object-type': ['error', { allowInterfaces: 'with-single-extends' }],
      'no-undef': 'off',
    },
  },
  {
    files: ['client/**/*.ts'],
    extends: [...angular.configs.tsRecommended],
    processor: angular.processInlineTemplates,
    rules: {
      'project/no-value-from-listener': 'error',
      'no-restricted-imports': [
        'error',
        {
          name: '@angular/common',
          importNames: ['DatePipe', 'CommonModule'],
          message: 'It speaks English only and joins the first download. Use FormatDatePipe of the kit.',
        },
      ],
      '@angular-eslint/directive-selector': [
        'error',
        { type: 'attribute', prefix: 'app', style: 'camelCase' },
      ],
      '@angular-eslint/component-selector': [
        'error',
        { type: 'element', prefix: 'app', style: 'kebab-case' },
      ],
      '@angular-eslint/prefer-on-push-component-change-detection': 'error',
      '@angular-eslint/no-input-rename': 'off',
      '@angular-eslint/no-output-native': 'off',
      '@angular-eslint/no-output-on-prefix': 'off',
    },
  },
  {
    files: ['client/**/*.html'],
    extends: [...angular.configs.templateRecommended, ...angular.configs.templateAccessibility],
  },
);
