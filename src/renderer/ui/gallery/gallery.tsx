import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import {
  Banner,
  Button,
  Check,
  Choice,
  ConfirmDialog,
  Dialog,
  Empty,
  Field,
  Icon,
  IconButton,
  type IconName,
  Input,
  Menu,
  MenuChoice,
  MenuDivider,
  MenuItem,
  MenuLabel,
  Popover,
  Select,
  Spinner,
  SubMenu,
  Switch,
  Tabs,
  TextArea,
  Toasts,
  Tooltips,
  toast,
} from '../index.ts';
import { shapes } from '../shapes.ts';

/** All pieces on one page, to look at while working on them: `vite`, then /ui/gallery/. No part of the application. */
function Gallery() {
  const [theme, setTheme] = useState('light');
  const [on, setOn] = useState(true);
  const [dialog, setDialog] = useState(false);
  const [question, setQuestion] = useState(false);
  document.documentElement.dataset.theme = theme;
  const themes = [
    { value: 'light', label: 'Light' },
    { value: 'dark', label: 'Dark' },
    { value: 'github-light', label: 'Cool' },
    { value: 'solarized-light', label: 'Warm' },
  ];
  return (
    <main className="gallery">
      <Choice label="Theme" value={theme} onChange={setTheme} options={themes} />
      <section>
        <h2>Buttons</h2>
        <div>
          <Button kind="primary">Save</Button>
          <Button>Test connection</Button>
          <Button kind="quiet">Cancel</Button>
          <Button kind="danger">Delete model</Button>
          <Button icon="plus" size="small">
            Add
          </Button>
          <Button busy>Saving…</Button>
          <Button disabled>Disabled</Button>
          <Button size="large" kind="primary">
            Get started
          </Button>
          <IconButton icon="copy" label="Copy message" />
          <IconButton icon="bolt" label="Fast mode" aria-pressed={on} onClick={() => setOn(!on)} />
          <IconButton icon="send" label="Send" kind="primary" />
          <Spinner label="Loading" />
        </div>
      </section>
      <section>
        <h2>Menus and dialogs</h2>
        <div>
          <Menu trigger={<Button icon="gear">Menu</Button>}>
            <MenuLabel>Conversation</MenuLabel>
            <MenuItem icon="pin">Pin</MenuItem>
            <MenuItem icon="edit" note="F2">
              Rename
            </MenuItem>
            <SubMenu icon="folder" label="Move to project">
              <MenuItem>atlas-api</MenuItem>
            </SubMenu>
            <MenuChoice value={theme} onChange={setTheme} options={themes} />
            <MenuDivider />
            <MenuItem icon="trash" danger onSelect={() => setQuestion(true)}>
              Delete
            </MenuItem>
          </Menu>
          <Popover label="Search" trigger={<Button>Popover</Button>}>
            <Input placeholder="Search models" aria-label="Search models" />
          </Popover>
          <Button onClick={() => setDialog(true)}>Dialog</Button>
          <Button onClick={() => setQuestion(true)}>Question</Button>
          <Button onClick={() => toast('Tab closed', { tone: 'ok', action: { label: 'Undo', run: () => {} } })}>
            Toast
          </Button>
        </div>
      </section>
      <section>
        <h2>Fields</h2>
        <Field label="Username" error={on ? 'Host and username are required' : undefined}>
          <Input placeholder="quorvel" />
        </Field>
        <Field label="Notes" help="Only you see them">
          <TextArea rows={2} />
        </Field>
        <div className="list" style={{ display: 'block' }}>
          <Field across label="Rounded corners" help="Turn off for squared-off corners">
            <Switch checked={on} onChange={setOn} />
          </Field>
          <Field across label="Language">
            <Select value="en" onChange={() => {}}>
              <option value="en">English</option>
              <option value="zh-CN">简体中文</option>
            </Select>
          </Field>
          <Field across label="Force IPv4">
            <Check checked={on} onChange={setOn} />
          </Field>
        </div>
        <Tabs
          className="pages"
          label="Work scenarios"
          value={on ? 'a' : 'b'}
          onChange={(tab) => setOn(tab === 'a')}
          tabs={[
            { value: 'a', label: 'Skills' },
            { value: 'b', label: 'Bundles' },
          ]}
        >
          <Empty icon="puzzle" title="No skills yet">
            Skills teach the agent how you work.
          </Empty>
        </Tabs>
      </section>
      <section>
        <h2>Messages</h2>
        <Banner>Quorvel is up to date.</Banner>
        <Banner tone="warn" actions={<Button size="small">Show log</Button>}>
          The check did not finish.
        </Banner>
        <Banner tone="bad">An unexpected error occurred.</Banner>
      </section>
      <section>
        <h2>Icons</h2>
        <div className="icons">
          {(Object.keys(shapes) as IconName[]).map((name) => (
            <span key={name}>
              <Icon name={name} size={20} />
              {name}
            </span>
          ))}
        </div>
      </section>
      <Dialog
        open={dialog}
        onClose={() => setDialog(false)}
        title="Connection"
        closeLabel="Close"
        footer={<Button onClick={() => setQuestion(true)}>Discard…</Button>}
      >
        <Field label="Server URL">
          <Input />
        </Field>
      </Dialog>
      <ConfirmDialog
        open={question}
        danger
        title="Discard the draft?"
        confirmLabel="Discard draft"
        cancelLabel="Keep writing"
        onConfirm={() => setQuestion(false)}
        onCancel={() => setQuestion(false)}
      >
        The unsent text will be gone.
      </ConfirmDialog>
      <Toasts closeLabel="Dismiss" />
      <Tooltips />
    </main>
  );
}

const root = document.getElementById('root');
if (root) {
  createRoot(root).render(
    <StrictMode>
      <Gallery />
    </StrictMode>,
  );
}
