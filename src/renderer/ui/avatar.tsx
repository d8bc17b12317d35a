import { classes } from './classes.ts';

interface ProfileAvatarProps {
  name: string;
  /** The profile's own colour and picture, if it has them. */
  color?: string;
  avatar?: string;
  size?: number;
}

const letters = new Intl.Segmenter();

/** A profile's picture, or the first letter of its name. Always stands beside the name. */
export function ProfileAvatar({ name, color, avatar, size = 24 }: ProfileAvatarProps) {
  const style = { inlineSize: size, blockSize: size, '--own': color };
  if (avatar) return <img className="tile" src={avatar} alt="" style={style} />;
  const first = letters.segment(name.trim())[Symbol.iterator]().next().value?.segment ?? '?';
  return (
    <span className={classes('tile', color && 'own')} style={style} aria-hidden="true">
      {first.toUpperCase()}
    </span>
  );
}
