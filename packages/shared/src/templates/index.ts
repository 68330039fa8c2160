export {
  loadTemplate,
  parseTemplateHeader,
  validateTemplateData,
  type LoadedTemplate,
  type TemplateMeta,
  type TemplateWarning,
} from './loader.ts';
export { renderMustache } from './mustache.ts';
