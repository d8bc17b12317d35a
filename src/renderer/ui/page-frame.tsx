import { type ReactNode, Suspense } from 'react';
import { Boundary } from './boundary.tsx';
import { Tabs, type TabsProps } from './choice.tsx';
import { classes } from './classes.ts';
import { Skeleton } from './feedback.tsx';

interface PageFrameProps<Tab extends string> {
  title: string;
  /** One sentence on what the page is for. */
  description?: ReactNode;
  /** Buttons beside the title, the main one last. */
  actions?: ReactNode;
  tabs?: { value: Tab; onChange(value: NoInfer<Tab>): void; tabs: TabsProps<Tab>['tabs'] };
  /** The one `Banner`. */
  banner?: ReactNode;
  /** Search and filters. */
  tools?: ReactNode;
  /** The first answer is still out: the frame stands, and a skeleton holds the children's place. */
  loading?: boolean;
  /** For content that doesn't look like a list. */
  skeleton?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A page beside the chat. Its title and tabs stay usable while the content waits or fails to draw. */
export function PageFrame<Tab extends string = string>(props: PageFrameProps<Tab>) {
  const { title, description, actions, tabs, banner, tools, loading, skeleton = <Skeleton />, children } = props;
  const content = (
    <>
      {banner}
      {tools && <div className="tools">{tools}</div>}
      <Boundary key={tabs?.value}>
        <Suspense fallback={skeleton}>{loading ? skeleton : children}</Suspense>
      </Boundary>
    </>
  );
  return (
    <div className={classes('sheet', props.className)}>
      <header>
        <div className="fill">
          <h1>{title}</h1>
          {description && <p className="soft">{description}</p>}
        </div>
        {actions && <div className="ends">{actions}</div>}
      </header>
      {tabs ? (
        <Tabs {...tabs} label={title}>
          {content}
        </Tabs>
      ) : (
        content
      )}
    </div>
  );
}
