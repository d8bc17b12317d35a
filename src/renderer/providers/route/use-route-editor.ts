import { useEffect, useMemo } from 'react';
import { createRouteEditor, type RouteEditor } from './editor.ts';

interface RouteEditorOptions {
  profile: string;
  /** The engine runs on this machine. */
  local?: boolean;
  visible?: boolean;
}

/** An editor that follows the route in force while it can be seen, and stores the last keystrokes when it goes. */
export function useRouteEditor({ profile, local = true, visible = true }: RouteEditorOptions): RouteEditor {
  const editor = useMemo(() => createRouteEditor(profile, local), [profile, local]);
  useEffect(() => editor.keys.flushPending, [editor]);
  useEffect(() => {
    if (!visible) return;
    void editor.load();
    return window.ostrelAPI.onModelLibraryChanged(() => void editor.load());
  }, [editor, visible]);
  return editor;
}
