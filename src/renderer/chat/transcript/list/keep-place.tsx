import { Component, type ReactNode, type RefObject } from 'react';
import type { ChatScroll } from './use-chat-scroll.ts';

interface KeepPlaceProps {
  scroll: ChatScroll;
  /** Holds the drawn units. */
  window: RefObject<HTMLElement | null>;
  /** Changes when units come or go, or a spacer changes. */
  shape: string;
  children: ReactNode;
}

interface ScrollAnchor {
  node?: Element;
  top: number;
  hadFocus: boolean;
}

/** The first drawn unit that can be seen. */
export function firstInSight(scroller: Element, window: Element): Element | undefined {
  const { top, bottom } = scroller.getBoundingClientRect();
  const node = [...window.children].find((unit) => unit.getBoundingClientRect().bottom > top);
  return node && node.getBoundingClientRect().top < bottom ? node : undefined;
}

/**
 * Keeps what is being read where it is while the list changes around it. The browser does most of that itself, and
 * without breaking a glide; this makes good what it leaves. A class, since no hook runs just before the page changes.
 */
export class KeepPlace extends Component<KeepPlaceProps> {
  override getSnapshotBeforeUpdate(before: KeepPlaceProps): ScrollAnchor | null {
    const { scroll, window, shape } = this.props;
    if (before.shape === shape || !scroll.container.current || !window.current) return null;
    const node = scroll.isFollowing() ? undefined : firstInSight(scroll.container.current, window.current);
    return {
      node,
      top: node?.getBoundingClientRect().top ?? 0,
      hadFocus: window.current.contains(document.activeElement),
    };
  }

  override componentDidUpdate(_props: unknown, _state: unknown, anchor: ScrollAnchor | null): void {
    const { scroll } = this.props;
    const scroller = scroll.container.current;
    if (!anchor || !scroller) return;
    const drift = anchor.node?.isConnected ? anchor.node.getBoundingClientRect().top - anchor.top : 0;
    if (Math.abs(drift) >= 1) scroller.scrollTop += drift;
    scroll.moved();
    // Whoever scrolls on by keyboard keeps their place when the unit with the focus goes.
    if (anchor.hadFocus && document.activeElement === document.body) scroller.focus({ preventScroll: true });
  }

  override render(): ReactNode {
    return this.props.children;
  }
}
