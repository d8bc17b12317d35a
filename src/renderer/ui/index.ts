/** The shared pieces that every screen is made of. What is only looks are class names: see the style sheets here. */

export { ProfileAvatar, type ProfileAvatarProps } from './avatar.tsx';
export { Button, type ButtonProps, IconButton, type IconButtonProps } from './button.tsx';
export { Choice, type ChoiceProps, Tabs, type TabsProps } from './choice.tsx';
export { classes } from './classes.ts';
export { ConfirmDialog, type ConfirmDialogProps, Dialog, type DialogProps } from './dialog.tsx';
export { ErrorBoundary, type ErrorBoundaryProps } from './error-boundary.tsx';
export { Banner, type BannerProps, Empty, Spinner, type Tone } from './feedback.tsx';
export { Check, Field, type FieldProps, Input, Select, Switch, TextArea } from './field.tsx';
export { Icon, type IconName, type IconProps, icon, type Shape } from './icon.tsx';
export { shortcut } from './keys.ts';
export {
  Menu,
  MenuCheck,
  MenuChoice,
  MenuDivider,
  MenuItem,
  MenuLabel,
  type MenuProps,
  SubMenu,
} from './menu.tsx';
export { AppModal, AppModalBlockedContext, AppModalDescription, type AppModalProps, AppModalTitle } from './modal.tsx';
export { Popover, type PopoverProps } from './popover.tsx';
export { dismissToast, Toasts, toast } from './toast.tsx';
export { Tooltips } from './tooltips.tsx';
export { walkWithArrows } from './walk.ts';
