import { classes } from './classes.ts';

export interface ProfileAvatarProps {
  name: string;
  /** The profile's own colour and picture, if it has them. */
  color?: string;
  avatar?: string;
  size?: number;
  className?: string;
}

/** A profile's picture, or the first letter of its name. Always stands beside the name. */
export function ProfileAvatar({ name, color, avatar, size = 24, className }: ProfileAvatarProps) {
  const style = { inlineSize: size, blockSize: size, '--own': color };
  if (avatar) return <img className={classes('tile', className)} src={avatar} alt="" style={style} />;
  const first = new Intl.Segmenter().segment(name.trim())[Symbol.iterator]().next().value?.segment ?? '?';
  return (
    <span className={classes('tile', color && 'own', className)} style={style} aria-hidden="true">
      {first.toUpperCase()}
    </span>
  );
}
