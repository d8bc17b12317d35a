/*
 * Starts engine processes with faults switched on and checks what their callers then see. One
 * installation in a shared folder serves all the tests, while `faulty` gives each engine a home of
 * its own, passes both to the test's callback and afterwards kills the engine and deletes that
 * home. Because the tests run concurrently, whatever a test writes belongs in its own home and not
 * in the shared folder.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { installEngine } from '../../scripts/engine-payload.ts';
import { type Engine, startEngine } from './chat.ts';

const home = mkdtempSync(join(tmpdir(), 'engine-'));
beforeAll(() => installEngine(home));
afterAll(() => rmSync(home, { recursive: true, force: true }));

/**
 * A false `done()` fails the expectation, which makes `waitFor` try again 10 ms later; it rejects
 * once its time limit has passed.
 */
const until = (done: () => boolean) => vi.waitFor(() => expect(done()).toBe(true), { interval: 10 });

/** Runs an engine that has its own home, with faults. */
async function faulty<T>(faults: string, look: (engine: Engine, home: string) => Promise<T>, words?: string[]) {
  const own = mkdtempSync(join(tmpdir(), 'faulty-'));
  // Stays undefined when `startEngine` rejects, hence the `?.` in the clean-up.
  let engine: Engine | undefined;
  try {
    engine = await startEngine(home, { OSTREL_HOME: own, OSTREL_STANDIN: faults }, words);
    // Without this `await`, the engine would be killed and its home deleted while `look` is still
    // at work.
    return await look(engine, own);
  } finally {
    // SIGKILL, because one of the faults makes an engine outlive SIGTERM.
    engine?.process.kill('SIGKILL');
    // `kill` doesn't wait for the process to end, so files may still appear while the folder is
    // being removed; the retries cover that.
    rmSync(own, { recursive: true, force: true, maxRetries: 3 });
  }
}

describe.concurrent('faults on demand', () => {
  test('an engine that ends at once', async () => {
    // The callback never runs: the start itself rejects, with the exit code in its message.
    await expect(faulty('exit=3', async () => {})).rejects.toThrow('(3)');
  });

  test('an older engine, another model, no confirmation', () =>
    faulty(
      'level=5,no-policy,other-model=m9,confirm,no-steer,no-attach,oauth,busy,late-set=0.2',
      async (engine, own) => {
        // The configuration names the model `m`, so the `m9` that the session reports comes from
        // the fault.
        writeFileSync(
          join(own, 'config.yaml'),
          'model: {provider: custom, default: m, base_url: "http://127.0.0.1:1"}',
        );
        expect(await (await engine.get('/api/status')).json()).toMatchObject({
          auth_required: true,
          runtime_policy_capabilities: [],
        });
        const chat = await engine.chat();
        const { session_id, info } = await chat.request('session.create');
        expect(info).toMatchObject({ desktop_contract: 5, model: 'm9', api_mode: 'chat_completions' });
        expect(info).not.toHaveProperty('route');
        // -32601 is JSON-RPC's code for an unknown method.
        await expect(chat.request('session.route', { session_id })).rejects.toMatchObject({ code: -32601 });
        const value = 'm --provider custom --session';
        expect(await chat.request('config.set', { session_id, key: 'model', value })).toMatchObject({
          confirm_required: true,
        });
        await expect(chat.request('session.steer', { session_id, text: 'x' })).rejects.toMatchObject({ code: 4010 });
        expect(await chat.request('desktop.activity')).toEqual({ active: true });
        expect((await engine.get('/api/no/such/route', {})).status).toBe(404);
        await expect(chat.request('file.attach', { session_id })).rejects.toMatchObject({ code: -32601 });
        await engine.get('/api/model/set', { provider: 'custom', model: 'late', base_url: 'http://127.0.0.1:1' });
        // The engine has answered the change already, but writes it late. This check has to come
        // straight after the answer, before the polling below.
        expect(readFileSync(join(own, 'config.yaml'), 'utf8')).not.toContain('late');
        await until(() => readFileSync(join(own, 'config.yaml'), 'utf8').includes('late'));
      },
    ));

  test('a server without a chat', () =>
    faulty('gateway:no-health,serve:no-upgrade', async (engine) => {
      await expect(engine.chat()).rejects.toThrow('refuses');
      // The `gateway:` prefix keeps `no-health` away from this process, which was started as a
      // server.
      expect((await engine.get('/health')).status).toBe(200);
    }));

  test('a gateway with a bare, late record, that SIGTERM does not end', () =>
    faulty(
      'no-health,late-record=5,bare-pid,ignore-term,worker',
      async (engine, own) => {
        // Linux lists the child processes here, separated by spaces. `Number` copes with the
        // trailing space, but gives NaN unless there is exactly one child.
        const worker = readFileSync(`/proc/${engine.process.pid}/task/${engine.process.pid}/children`, 'utf8');
        process.kill(Number(worker), 'SIGKILL');
        expect((await engine.get('/health')).status).toBe(503);
        expect(existsSync(join(own, 'gateway.pid'))).toBe(false);
        // Sends SIGTERM. The record wasn't there before, so its arrival with this process's id
        // shows that the engine lived on.
        engine.process.kill();
        await until(() => existsSync(join(own, 'gateway.pid')));
        expect(readFileSync(join(own, 'gateway.pid'), 'utf8')).toBe(`${engine.process.pid}`);
      },
      ['gateway'],
    ));
});
