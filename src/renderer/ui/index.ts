/** The shared pieces that every screen is made of. What is only looks are class names: see the style sheets here. */

export { ProfileAvatar } from './avatar.tsx';
export { Button, IconButton } from './button.tsx';
export { Choice, Tabs } from './choice.tsx';
export { classes } from './classes.ts';
export { ConfirmDialog, Dialog } from './dialog.tsx';
export { ErrorBoundary } from './error-boundary.tsx';
export { Banner, Empty, Spinner, type Tone } from './feedback.tsx';
export { Check, Field, Input, Select, Switch, TextArea } from './field.tsx';
export { Icon, type IconName, icon } from './icon.tsx';
export { shortcut } from './keys.ts';
export { Menu, MenuChoice, MenuDivider, MenuItem, MenuLabel, SubMenu } from './menu.tsx';
export { AppModal, AppModalBlockedContext, AppModalDescription, AppModalTitle } from './modal.tsx';
export { Popover } from './popover.tsx';
export { dismissToast, Toasts, toast } from './toast.tsx';
export { Tooltips } from './tooltips.tsx';
export { walkWithArrows } from './walk.ts';
