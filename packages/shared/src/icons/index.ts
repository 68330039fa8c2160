export { downloadIcon, findIconFile, ICON_EXTENSIONS, needsIconDownload } from './files.ts';
export {
  _resetProviderDomainCache,
  deriveServiceUrl,
  extractDomain,
  extractRootDomain,
  getHighQualityLogoUrl,
  getLogoUrl,
  getProviderDomain,
  loadProviderDomainsCache,
} from './logos.ts';
export { urlExists } from './site-icons.ts';
export { DEFAULT_ICON_SVGS, getDefaultIconSvg } from './status-icons.ts';
export { isEmoji, isIconUrl, isInvalidIconValue, resolveIcon, validateIconValue, type ResolvedIcon } from './values.ts';
