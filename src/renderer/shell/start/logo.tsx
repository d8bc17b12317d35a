import { Icon } from '../../ui/index.ts';

/** The mark of the product, and its name for those who can't see it. */
export function OstrelLogo({ size = 32 }: { size?: number }) {
  return (
    <Icon
      name="logo"
      size={size}
      strokeWidth={size / 10}
      role="img"
      aria-hidden={undefined}
      aria-label="Quorvel"
      className="logo"
    />
  );
}
