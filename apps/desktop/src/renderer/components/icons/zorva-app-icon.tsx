/*
 * Shows the app icon as a square image, 64 pixels wide by default.
 */
import icon from '../../../../resources/icon.svg';

export function ZorvaAppIcon({ size = 64, className }: { size?: number; className?: string }) {
  return <img src={icon} alt="Zorva" width={size} height={size} className={className} />;
}
