/** The shared pieces that every screen is made of. What is only looks are class names: see the style sheets here. */

export { ProfileAvatar } from './avatar.tsx';
export { Boundary, DrawingFailure } from './boundary.tsx';
export { Button, IconButton } from './button.tsx';
export { Card, Facts } from './card.tsx';
export { Choice, Tabs } from './choice.tsx';
export { classes } from './classes.ts';
export { ContextMenu, MenuAt, type MenuPlace, menuPlace } from './context-menu.tsx';
export { CopyButton } from './copy-button.tsx';
export { ConfirmDialog, Dialog } from './dialog.tsx';
export { Disclosure } from './disclosure.tsx';
export { DropZone } from './drop-zone.tsx';
export { ErrorBoundary } from './error-boundary.tsx';
export { Badge, Banner, Empty, LoadFailure, Progress, Skeleton, Spinner, type Tone } from './feedback.tsx';
export { Check, Field, Input, Switch, TextArea, useFieldGroup } from './field.tsx';

export { focusIfLost, moveFocus } from './focus.ts';

export { Form, SubmitButton } from './form.tsx';
export { FormDialog } from './form-dialog.tsx';
export { Icon, type IconName, icon } from './icon.tsx';
export { InputGroup, type InputGroupProps, SearchInput, SecretInput } from './input-group.tsx';
export { shortcut } from './keys.ts';
export { Menu, MenuChoice, MenuDivider, MenuItem, MenuLabel, SubMenu } from './menu.tsx';
export { AppModal, AppModalBlockedContext, AppModalDescription, AppModalTitle } from './modal.tsx';
export { PageFrame } from './page-frame.tsx';
export { Pager } from './pager.tsx';
export { Popover } from './popover.tsx';
export { Select } from './select.tsx';
export { SidePanel } from './side-panel.tsx';
export { SuggestInput, type Suggestion } from './suggest-input.tsx';
export { type Column, Table } from './table.tsx';
export { dismissToast, Toasts, toast } from './toast.tsx';
export { Tooltips } from './tooltips.tsx';
export { Tree } from './tree.tsx';
export type { TreeNode } from './tree-walk.ts';
export { useConfirm } from './use-confirm.tsx';
export { useFocusReturn } from './use-focus-return.ts';
export { walkWithArrows } from './walk.ts';
