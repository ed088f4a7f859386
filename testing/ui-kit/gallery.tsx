// Every control of the kit on a page of its own. `?light` selects the light theme.
import * as ui from '@kivostrell/ui';
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { DARK, generateShellThemeVars, LIGHT } from '../../contracts/theme/shell/index.ts';

const tones = ['primary', 'secondary', 'quiet', 'warning', 'danger', 'link'] as const;
const fruits = ['Apple', 'Pear'].map((name) => ({ value: name, label: name }));
const groups = [
  { id: 'meat', label: 'Meat', disabled: true, disabledHint: 'Sold out' },
  { id: 'fruit', label: 'Fruit', children: [{ id: 'fig', label: 'Fig' }] },
];

function Composer({ onSend }: { onSend(text: string): void }) {
  const [text, setText] = useState('');
  const [names, setNames] = useState<string[]>([]);
  const addFiles = (files: File[]) => setNames(files.map(({ name }) => name));
  return (
    <ui.FileDropZone label="Drop files" onFiles={addFiles}>
      <ui.Composer>
        <ui.Chips
          chips={names.map((name) => ({ id: name, name, onRemove: () => setNames([]) }))}
          removeLabel={({ name }) => `Remove ${name}`}
        />
        <ui.MessageField
          label="Message"
          value={text}
          onChange={setText}
          onSend={() => onSend(text)}
          onPasteFiles={addFiles}
        />
        <ui.AttachButton label="Attach" onFiles={addFiles} />
      </ui.Composer>
    </ui.FileDropZone>
  );
}

function Gallery() {
  const [result, setResult] = useState('');
  const [tab, setTab] = useState('Apple');
  const [dialog, setDialog] = useState<'center' | 'right' | null>(null);
  const [isConfirming, setConfirming] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const select = (
    <ui.Select
      label="Select"
      placeholder="Fruit"
      items={fruits}
      value={null}
      onChange={setResult}
    />
  );
  const commands = (
    <>
      <ui.MenuItem icon={Pencil} hint="F2" onClick={() => setResult('Rename')}>
        Rename
      </ui.MenuItem>
      <ui.Submenu label="Sort">
        <ui.MenuItem isSelected>By name</ui.MenuItem>
      </ui.Submenu>
      <ui.MenuSeparator />
      <ui.MenuItem icon={Trash2} tone="danger">
        Delete
      </ui.MenuItem>
    </>
  );
  return (
    <main className="flex max-w-3xl flex-wrap items-center gap-3 p-6">
      <style>{generateShellThemeVars(location.search === '?light' ? LIGHT : DARK)}</style>
      <h1 className="w-full">
        UI kit <output>{result}</output>
      </h1>
      {tones.map((tone) => (
        <ui.Button key={tone} tone={tone}>
          {tone}
        </ui.Button>
      ))}
      <form
        onSubmit={(event) => {
          event.preventDefault();
          setResult('Submitted');
        }}
      >
        <ui.Button type="submit" isBusy onClick={() => setResult('Clicked')}>
          Busy
        </ui.Button>
      </form>
      <ui.IconButton icon={Plus} label="Add" />
      <ui.Input aria-label="Name" placeholder="Name" />
      <ui.Textarea aria-label="Notes" placeholder="Notes" />
      <Composer onSend={(text) => setResult(`Sent ${JSON.stringify(text)}`)} />
      <ui.Switch aria-label="Off" />
      <ui.Switch aria-label="On" defaultChecked />
      <ui.Checkbox>Unchecked</ui.Checkbox>
      <ui.Checkbox defaultChecked>Checked</ui.Checkbox>
      {(['segmented', 'underline'] as const).map((look) => (
        <ui.Tabs key={look} look={look} label={look} tabs={fruits} value={tab} onChange={setTab} />
      ))}
      {select}
      <ui.SearchableSelect
        label="Search"
        value=""
        items={fruits}
        onChange={setResult}
        placeholder="Fruit"
        searchPlaceholder="Filter"
        emptyText="None"
      />
      <ui.CascadingSelect
        label="Food"
        items={groups}
        onChange={([, id]) => setResult(id)}
        trigger={<ui.Button>Cascade</ui.Button>}
      />
      <ui.Menu trigger={<ui.Button>Menu</ui.Button>}>{commands}</ui.Menu>
      <ui.Popover label="Details" trigger={<ui.Button>Popover</ui.Button>}>
        Some details
      </ui.Popover>
      <ui.Tooltip content="A hint">
        <ui.Button>Tooltip</ui.Button>
      </ui.Tooltip>
      <ui.Button onClick={() => setDialog('center')}>Dialog</ui.Button>
      <ui.Button onClick={() => setDialog('right')}>Drawer</ui.Button>
      <ui.Button onClick={() => setAsking(true)}>Question</ui.Button>
      <ui.Dialog
        open={isAsking}
        title="Allow it?"
        unaskedHint="Press F6."
        onClose={() => setAsking(false)}
        actions={<ui.Button onClick={() => setResult('Allowed')}>Allow</ui.Button>}
      />
      <ui.Dialog
        open={dialog !== null}
        position={dialog ?? 'center'}
        title="Order"
        description="Pick a fruit."
        closeLabel="Close"
        onClose={() => setDialog(null)}
        actions={<ui.Button onClick={() => setConfirming(true)}>Discard</ui.Button>}
      >
        {select}
        <ui.ConfirmDialog
          open={isConfirming}
          title="Discard the order?"
          description="This cannot be undone."
          confirmLabel="Yes"
          cancelLabel="No"
          onAnswer={(isConfirmed) => {
            setConfirming(false);
            setResult(`Confirmed: ${isConfirmed}`);
          }}
        />
      </ui.Dialog>
    </main>
  );
}

// Publish what a subscriber has last seen, so that a missed notification fails the test.
ui.subscribeToOverlays(() => {
  document.body.dataset.overlays = JSON.stringify(
    ui.getOverlays().map(({ isModal, rect }) => ({ isModal, rect })),
  );
});
addEventListener('keydown', ({ key }) => key === 'F6' && ui.enterQuestion());
createRoot(document.getElementById('root') as HTMLElement).render(<Gallery />);
