import type { ComponentProps, FunctionComponent } from 'react';
import { createElement } from 'react';
import { classes } from './classes.ts';
import { type Shape, shapes } from './shapes.ts';

interface IconProps extends ComponentProps<'svg'> {
  size?: number;
  strokeWidth?: number;
  /** Keeps the line as thick on the screen as `strokeWidth` says, whatever the size. */
  absoluteStrokeWidth?: boolean;
}

/** Makes an icon component out of its name, in UpperCamelCase, and its strokes. */
export function icon(name: string, strokes: readonly Shape[]): FunctionComponent<IconProps> {
  const kebab = name.replace(/([a-z])([A-Z])/g, '$1-$2').toLowerCase();
  // biome-ignore lint/correctness/noComponentHookFactories: called once an icon, while modules load.
  function Drawing({ size = 18, strokeWidth = 1.5, absoluteStrokeWidth, className, children, ...rest }: IconProps) {
    return (
      <svg
        width={size}
        height={size}
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth={absoluteStrokeWidth ? (strokeWidth * 24) / size : strokeWidth}
        strokeLinecap="round"
        strokeLinejoin="round"
        focusable="false"
        aria-hidden="true"
        {...rest}
        className={classes('icon', `icon-${kebab}`, className)}
      >
        {strokes.map(([tag, attributes], index) => createElement(tag, { key: index, ...attributes }))}
        {children}
      </svg>
    );
  }
  Drawing.displayName = name;
  return Drawing;
}

export type IconName = keyof typeof shapes;

const drawings = Object.fromEntries(
  Object.entries(shapes).map(([name, strokes]) => [name, icon(name.charAt(0).toUpperCase() + name.slice(1), strokes)]),
) as Record<IconName, FunctionComponent<IconProps>>;

/** An icon in the house's line. `mirror` in the class name turns it with the text's direction, `turn` with its button. */
export function Icon({ name, ...rest }: IconProps & { name: IconName }) {
  const Drawing = drawings[name];
  return <Drawing size={16} strokeWidth={1.4} absoluteStrokeWidth {...rest} />;
}
