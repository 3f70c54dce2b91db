export { Text, type TextProps, type TextTone } from './Text.tsx'
export { Column, Row, type StackProps } from './layout.tsx'
export {
  Pressable, pressOf, pressPoint, rightClickProps, type Point, type Press, type PressableProps,
} from './Pressable.tsx'
export {
  FloatingButton, IconButton, MenuButton, PillButton, PrimaryPillButton, TextButton,
  type IconButtonProps, type PillButtonProps, type PrimaryPillButtonProps,
} from './buttons.tsx'
export { TextArea, TextField, type TextAreaProps, type TextFieldProps } from './TextField.tsx'
export { SearchField, type SearchFieldProps } from './SearchField.tsx'
export { Switch, type SwitchProps } from './Switch.tsx'
export { RadioGroup, type RadioGroupProps, type RadioOption } from './RadioGroup.tsx'
export { TabStrip, walkTabs, type Tab, type TabStripProps } from './TabStrip.tsx'
export {
  ChipRow, FilterChip, LabeledChipGroup, OptionChips, StatusPill,
  type FilterChipProps, type OptionChipsProps, type StatusTone,
} from './chips.tsx'
export { BackHeader, DrawerSectionHeader, ScreenTitleBar, SectionHeader, SectionLabel } from './headers.tsx'
export { EmptyText, ErrorLine, LabelValueRow, Middle, StatTile, type ErrorLineProps } from './notes.tsx'
export { IconTile } from './IconTile.tsx'
export { CountBadge } from './CountBadge.tsx'
export { HiddenText, LiveText } from './LiveText.tsx'
export { Spinner } from './Spinner.tsx'
export { ScrollArea, type ScrollAreaProps } from './ScrollArea.tsx'
export { VirtualList, type ListView, type VirtualListHandle, type VirtualListProps } from './VirtualList.tsx'
export { ListScreen } from './ListScreen.tsx'
export { Over, type OverProps } from './Over.tsx'
export { compactSheetContext, MenuEntry, Sheet, SheetItem, type SheetItemProps, type SheetProps } from './Sheet.tsx'
export { DialogBody } from './DialogBody.tsx'
export { ConfirmDialog, DiscardDialog, type ConfirmDialogProps } from './ConfirmDialog.tsx'
export { DialogForm, PromptDialog, type DialogFormProps, type PromptDialogProps } from './PromptDialog.tsx'
export { NoticeToast } from './NoticeToast.tsx'
export { UndoToast } from './UndoToast.tsx'
export { ErrorBoundary } from './ErrorBoundary.tsx'
export { isFocusHeld, moveFocus, useFocusInside, useFocusKept, walkRows } from './focus.ts'
export { keyLevelContext, useKeys } from './keys.ts'
export { useLostFocus } from './lostFocus.ts'
export { useDismiss } from './useDismiss.ts'
export { usePlaceKept } from './usePlaceKept.ts'
export { useStill } from './useStill.ts'
export { useListCursor, useRowInView } from './useListCursor.ts'
export { splitWidth, useHeight, useWidth, useWindowSize, type Size } from './windowSize.ts'
export { classes } from './classes.ts'
