/*
 * Draws the pieces that show data: table, pager, cards, disclosure, facts and a side panel with a
 * tree. The rows are fixed samples, while page, page size, panel width, open folders and current
 * file are state held here. Each such piece gets its value and reports a change, and it moves only
 * because the setter passes the new value back to it.
 */
import { useState } from 'react';
import { Badge, Card, Disclosure, Facts, IconButton, Pager, SidePanel, Table, Tree } from '../index.ts';
import { useWords } from './words.ts';

/**
 * The numbers are text that is already formatted, so the table shows them as they stand in every
 * language. `model` serves as the row key and has to differ from row to row.
 */
const CALLS = [
  { model: 'atlas-large', provider: 'Atlas', tokens: '14,046', amount: '0.06' },
  { model: 'borealis-mini', provider: 'Borealis', tokens: '1,500,000', amount: '12.50' },
];

export function Data() {
  const w = useWords();
  // Page and size are independent of `CALLS`: the pager is told of 65 pages whatever size is
  // chosen, and the table keeps its two rows.
  const [page, setPage] = useState(1);
  const [size, setSize] = useState(20);
  // Starts between the `min` of 220 and the `max` of 480 that the panel is given below.
  const [width, setWidth] = useState(264);
  // The set is never changed in place; a toggle makes a new one, which React needs to notice the
  // change. The symmetric difference with one id removes it if present and adds it otherwise: from
  // `src` and `test`, toggling `src` leaves `test`, and toggling it again brings `src` back.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set(['src', 'test']));
  // Holds the id of a leaf, which is also its label. It has to match one in `leaves` for the tree
  // to have a current entry.
  const [file, setFile] = useState('limits.ts');
  const leaves = ['limits.ts', 'requests-per-minute-and-per-customer.ts'].map((id) => ({ id, label: id }));
  return (
    <>
      <Table
        label={w.data}
        rows={CALLS}
        rowKey={(call) => call.model}
        columns={[
          { head: w.model, kind: 'fill', cell: (call) => <span className="code">{call.model}</span> },
          { head: w.provider, ifWide: true, cell: (call) => call.provider },
          { head: w.tokens, kind: 'num', cell: (call) => call.tokens },
          { head: w.amount, kind: 'num', cell: (call) => call.amount },
          {
            head: w.menu,
            kind: 'actions',
            // Takes no notice of its row and has no handler, so pressing it leaves the table as it
            // is.
            cell: () => <IconButton icon="edit" label={w.rename} className="on-hover" />,
          },
        ]}
      />
      <Pager
        page={page}
        pages={65}
        onChange={setPage}
        size={{ value: size, options: [20, 50, 100], onChange: setSize }}
      />
      <div className="cards">
        <Card icon="package" title="Atlas" end={<Badge tone="accent">{w.active}</Badge>} onOpen={() => {}}>
          <p className="soft">{w.local}</p>
        </Card>
        <Card title="Borealis" end={<Badge tone="bad">{w.failed}</Badge>}>
          <p className="soft">{w.unread}</p>
        </Card>
      </div>
      <div className="list beside">
        <Disclosure className="fill" summary={w.details} defaultOpen>
          <Facts
            facts={[
              [w.provider, 'Atlas'],
              [w.tokens, '14,046'],
              [w.notes, w.local],
            ]}
          />
        </Disclosure>
        <SidePanel label={w.files} header={w.files} width={width} min={220} max={480} onResize={setWidth}>
          <Tree
            label={w.files}
            nodes={[
              { id: 'src', label: 'src', children: leaves },
              { id: 'test', label: 'test', children: [], note: w.empty },
            ]}
            expanded={expanded}
            onToggle={({ id }) => setExpanded(expanded.symmetricDifference(new Set([id])))}
            current={file}
            onOpen={({ id }) => setFile(id)}
          />
        </SidePanel>
      </div>
    </>
  );
}
