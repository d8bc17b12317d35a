import type { IncomingHttpHeaders, ServerResponse } from 'node:http';
import type { Account, Records } from './records.ts';

interface Asked {
  records: Records;
  body: Record<string, unknown>;
  /** What stood at the `:names` of the route's path. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  bearer: string;
  /** For a route that writes its answer itself, and returns nothing. */
  response: ServerResponse;
}

export type Answer = { status?: number; body: unknown } | undefined;
type Route = (asked: Asked) => Answer | Promise<Answer>;

/** By method and path, such as "GET /orgs/:id". A path lies below the identity API unless it begins with "/quorvel/". */
export type Routes = Record<string, Route>;

export const refuse = (status: number, error: string, more?: object): Answer => ({ status, body: { error, ...more } });

/** A route for signed-in people only. */
export const signedIn =
  (route: (asked: Asked & { account: Account }) => ReturnType<Route>): Route =>
  (asked) => {
    const { records, bearer } = asked;
    const account = records.accounts.find(({ accountId }) => accountId === records.sessions[bearer]);
    return account && !account.deleted ? route({ ...asked, account }) : refuse(401, 'login-required');
  };
