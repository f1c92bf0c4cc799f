import {
  AppWindow,
  Bug,
  ClipboardPaste,
  Copy,
  Download,
  Eye,
  Focus,
  HelpCircle,
  Maximize2,
  Minimize2,
  PanelLeft,
  Pencil,
  Redo2,
  RotateCcw,
  Scissors,
  TextSelect,
  Undo2,
  ZoomIn,
  ZoomOut,
  type LucideIcon,
} from 'lucide-react';

/** The icons that menus name; the whole set would be loaded with every window. */
const ICONS: Partial<Record<string, LucideIcon>> = {
  AppWindow,
  Bug,
  ClipboardPaste,
  Copy,
  Download,
  Eye,
  Focus,
  HelpCircle,
  Maximize2,
  Minimize2,
  PanelLeft,
  Pencil,
  Redo2,
  RotateCcw,
  Scissors,
  TextSelect,
  Undo2,
  ZoomIn,
  ZoomOut,
};

export function MenuIcon({ name }: { name: string }) {
  const Icon = ICONS[name];
  return Icon ? <Icon /> : null;
}
