/*
 * Draws the buttons, menus, popover, toast and confirmation of the gallery with sample words. One
 * set of menu entries serves both the menu with a button and the one at the pointer, and one
 * `remove` serves the red button and the menu entry. State is kept just for what has to answer:
 * the toggle, the search text and the question.
 */
import { useState } from 'react';
import {
  Button,
  ContextMenu,
  CopyButton,
  IconButton,
  Menu,
  MenuDivider,
  MenuItem,
  MenuLabel,
  Popover,
  SearchInput,
  Spinner,
  SubMenu,
  toast,
  useConfirm,
} from '../index.ts';
import { useWords } from './words.ts';

export function Controls() {
  const w = useWords();
  const [on, setOn] = useState(true);
  // Kept out here and not within the popover, so the text typed doesn't depend on the popover's
  // content staying mounted.
  const [query, setQuery] = useState('');
  // `confirm` asks and `question` is the element that shows it, so `question` has to be drawn
  // below or nothing would appear.
  const [confirm, question] = useConfirm();
  // The answer goes unused: the sample shows the question, and nothing is deleted whichever button
  // is pressed.
  const remove = () =>
    confirm({ title: w.remove, text: w.final, confirmLabel: w.remove, cancelLabel: w.cancel, danger: true });
  // Plain elements, not a component, so the same value can be handed to `Menu` as children and to
  // `ContextMenu` as `items`.
  const items = (
    <>
      <MenuLabel>{w.model}</MenuLabel>
      <MenuItem icon="edit" note="F2">
        {w.rename}
      </MenuItem>
      <SubMenu icon="folder" label={w.move}>
        <MenuItem>atlas-api</MenuItem>
      </SubMenu>
      <MenuDivider />
      <MenuItem icon="trash" danger onSelect={remove}>
        {w.remove}
      </MenuItem>
    </>
  );
  return (
    <>
      <div className="tools">
        <Button kind="primary">{w.save}</Button>
        <Button>{w.test}</Button>
        <Button kind="quiet">{w.cancel}</Button>
        <Button kind="danger" onClick={remove}>
          {w.remove}
        </Button>
        <Button icon="plus" size="small">
          {w.add}
        </Button>
        <Button busy>{w.save}</Button>
        <Button disabled>{w.save}</Button>
        <Button size="large" kind="primary">
          {w.save}
        </Button>
      </div>
      <div className="tools">
        <CopyButton text={w.about} />
        <CopyButton text={w.about} worded />
        <IconButton icon="bolt" label={w.active} aria-pressed={on} onClick={() => setOn(!on)} />
        <IconButton icon="send" label={w.save} kind="primary" />
        <Spinner label={w.active} />
      </div>
      <div className="tools">
        <Menu trigger={<Button icon="gear">{w.menu}</Button>}>{items}</Menu>
        <ContextMenu label={w.model} items={items}>
          <Button>{w.pointer}</Button>
        </ContextMenu>
        <Popover label={w.search} trigger={<Button>{w.search}</Button>}>
          <SearchInput label={w.search} value={query} onChange={setQuery} />
        </Popover>
        <Button onClick={() => toast(w.saved, { tone: 'ok', action: { label: w.undo, run: () => {} } })}>
          {w.toast}
        </Button>
      </div>
      {question}
    </>
  );
}
