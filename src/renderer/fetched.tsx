import { createElement, type FunctionComponent, useEffect, useState } from 'react';

interface Source<Props> {
  fetchPage(): Promise<FunctionComponent<Props>>;
  page?: FunctionComponent<Props>;
}

const ahead = new Set<() => Promise<unknown>>();

/** Fetches the code of every page, so that the one chosen next stands at once. */
export function fetchPagesAhead(): void {
  for (const fetchPage of ahead) fetchPage().catch(() => {}); // Drawing the page tells of a failure.
  ahead.clear();
}

/**
 * A page whose code is fetched apart, and which is drawn as soon as that is there. React keeps what it draws with `lazy`
 * back until the fallback has been in sight for 300 ms.
 */
export function fetched<Props extends object>(fetchPage: Source<Props>['fetchPage']): FunctionComponent<Props> {
  const source: Source<Props> = {
    fetchPage: async () => {
      source.page ??= await fetchPage();
      return source.page;
    },
  };
  ahead.add(source.fetchPage);
  return (props) => createElement(Fetched<Props>, { source, props });
}

function Fetched<Props extends object>({ source, props }: { source: Source<Props>; props: Props }) {
  const [{ page: Page, failure }, settle] = useState<{ page?: Source<Props>['page']; failure?: Error }>(source);
  useEffect(() => {
    if (Page) return;
    source.fetchPage().then(
      (page) => settle({ page }),
      (failure) => settle({ failure }),
    );
  }, [source, Page]);
  if (failure) throw failure;
  return Page && <Page {...props} />;
}
