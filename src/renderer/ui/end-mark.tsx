import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';

/** What to put at the end of a text that must be read, and whether it was in sight; undefined until that is known. */
export function useEndMark(onSeen?: () => void): [mark: ReactNode, wasSeen: boolean | undefined] {
  const mark = useRef<HTMLElement>(null);
  const [wasSeen, setWasSeen] = useState<boolean>();
  const tell = useEffectEvent(() => onSeen?.());

  useEffect(() => {
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) tell();
        setWasSeen((before) => before || entry?.isIntersecting);
      },
      { threshold: 1 },
    );
    if (mark.current) observer.observe(mark.current);
    return () => observer.disconnect();
  }, []);
  return [<span key="end" ref={mark} className="end-mark" />, wasSeen];
}
