/*
 * Gathers the basic interface parts into one exported array, in which each item joins a component
 * to its props and a description. Parts that only make sense side by side are first composed by
 * small local components, which hold their own texts and take just the props that can be varied.
 * Components that are listed directly get their fixed props from a sample instead. No data is
 * loaded or stored here, and the one callback that acts merely logs to the console.
 */
import { IconButton } from '@velto/ui';
import { Inbox, PanelLeft, Plus, Search } from 'lucide-react';
import { Button } from '../../../components/ui/button.tsx';
import {
  Avatar,
  AvatarFallback,
  AvatarGroup,
  AvatarImage,
  CrossfadeAvatar,
} from '../../../components/ui/display/avatar.tsx';
import { Badge } from '../../../components/ui/display/badge.tsx';
import { AnimatedCollapsibleContent } from '../../../components/ui/display/collapsible.tsx';
import {
  Empty,
  EmptyContent,
  EmptyDescription,
  EmptyHeader,
  EmptyMedia,
  EmptyTitle,
} from '../../../components/ui/display/empty.tsx';
import { FadingText } from '../../../components/ui/display/fading-text.tsx';
import { Kbd, KbdGroup } from '../../../components/ui/display/kbd.tsx';
import { LoadingIndicator } from '../../../components/ui/display/loading-indicator.tsx';
import { ScrollArea } from '../../../components/ui/display/scroll-area.tsx';
import { Separator } from '../../../components/ui/display/separator.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../../components/ui/display/tabs.tsx';
import { ActionTooltip } from '../../../components/ui/header/action-controls.tsx';
import {
  PanelActionBar,
  panelPrimaryButton,
  SegmentedBar,
  segmentedButton,
} from '../../../components/ui/header/segmented-bar.tsx';
import { Input, Label } from '../../../components/ui/input.tsx';
import { ResizablePanelGroup } from '../../../components/ui/resize/resizable-panel-group.tsx';
import { SecretInput } from '../../../components/ui/secret-input.tsx';
import { Switch } from '../../../components/ui/switch.tsx';
import { Textarea } from '../../../components/ui/textarea.tsx';
import { entry } from '../../registry/entry.ts';
import { samplePicture } from '../../samples/picture.ts';
import { Box, Column, Row } from '../frames.tsx';

const category = 'Controls';
/**
 * The const assertion keeps the literal types, so that each name is accepted as a variant and not
 * widened to string. The same word is also the key and the visible label, so a name may stand here
 * only once.
 */
const BUTTONS = ['default', 'outline', 'secondary', 'ghost', 'destructive', 'link'] as const;
const BADGES = ['default', 'secondary', 'outline', 'destructive'] as const;

/**
 * Three sizes times six variants give 18 buttons, one row to a size, and a last row adds those
 * with icons and a tooltip. The flag is passed to each button by hand, so a button added here must
 * take it too or it stays enabled in the Disabled variant. Buttons that show nothing but an icon
 * need a label in words, as a screen reader has no text to read from them.
 */
const Buttons = ({ disabled }: { disabled: boolean }) => (
  <div className="flex flex-col gap-4">
    {(['lg', 'default', 'sm'] as const).map((size) => (
      <Row key={size}>
        {BUTTONS.map((variant) => (
          <Button key={variant} variant={variant} size={size} disabled={disabled} className="capitalize">
            {variant}
          </Button>
        ))}
      </Row>
    ))}
    <Row>
      <Button disabled={disabled}>
        <Plus />
        With icon
      </Button>
      <Button variant="outline" size="icon" aria-label="Add" disabled={disabled}>
        <Plus />
      </Button>
      <IconButton icon={<Search />} label="Search" disabled={disabled} />
      <IconButton icon={<PanelLeft />} label="Sidebar" isActive disabled={disabled} />
      <ActionTooltip action="app.newChat">
        <Button variant="ghost" disabled={disabled}>
          With a command's tooltip
        </Button>
      </ActionTooltip>
    </Row>
  </div>
);

/**
 * The controls are named in three ways: the first label points at its input by id, the secret and
 * the notes carry an aria-label, and the switches sit inside their labels. The id must stay equal
 * to htmlFor, or a click on the label no longer reaches the input. Starting values are given as
 * defaults, so no state is kept here for what is typed or switched.
 */
function Fields({ disabled, invalid }: { disabled: boolean; invalid: boolean }) {
  // Spread over the three text controls only. The switches take just the disabled flag, so with
  // disabled false and invalid true the text controls are marked and the switches stay as they
  // were.
  const state = { disabled, 'aria-invalid': invalid };
  return (
    <>
      <Label htmlFor="name">Name</Label>
      <Input id="name" placeholder="Weekly report" {...state} />
      <SecretInput aria-label="Key" defaultValue="not a real key" {...state} />
      <Textarea aria-label="Notes" placeholder="Grows with its text" {...state} />
      <Separator />
      <Label className="justify-between">
        Notifications
        <Switch defaultChecked disabled={disabled} />
      </Label>
      <Label className="justify-between">
        Keep awake
        <Switch disabled={disabled} />
      </Label>
    </>
  );
}

/**
 * The avatars cover both outcomes of loading: two get a generated picture, and the third gets a
 * data URL whose content is no PNG, so that its letter has to stand in. Mending that URL would
 * remove the only sample of a failed picture. The group's letters double as keys and must differ
 * from each other. Only the fading line depends on the prop.
 */
const Marks = ({ text }: { text: string }) => (
  <>
    <Row>
      {BADGES.map((variant) => (
        <Badge key={variant} variant={variant}>
          {variant}
        </Badge>
      ))}
    </Row>
    <Row>
      <KbdGroup>
        <Kbd>Ctrl</Kbd>
        <Kbd>K</Kbd>
      </KbdGroup>
      <Separator orientation="vertical" />
      <LoadingIndicator />
    </Row>
    <Row>
      <Avatar>
        <AvatarImage alt="" src={samplePicture(96, 96, '#6366f1', '#ec4899')} />
        <AvatarFallback>A</AvatarFallback>
      </Avatar>
      <CrossfadeAvatar
        className="size-9 rounded-md"
        fallbackClassName="bg-fill-3"
        fallback="B"
        src={samplePicture(96, 96, '#10b981', '#f59e0b')}
      />
      <CrossfadeAvatar
        className="size-9 rounded-md"
        fallbackClassName="bg-fill-3"
        fallback="C"
        src="data:image/png,damaged"
      />
      <AvatarGroup>
        {['D', 'E', 'F', 'G', 'H'].map((letter) => (
          <Avatar key={letter} className="size-6 text-xs">
            <AvatarFallback>{letter}</AvatarFallback>
          </Avatar>
        ))}
      </AvatarGroup>
    </Row>
    <FadingText>{text}</FadingText>
  </>
);

/**
 * The two bars are filled with plain button elements that borrow the exported class names, so
 * their look follows the bar's own module. In the tabs, a trigger and its content find each other
 * by equal values. History has a trigger but no content, which works because a disabled trigger
 * can't be chosen; enabling it calls for a matching TabsContent.
 */
const Bars = () => (
  <>
    <PanelActionBar
      className="p-0"
      primary={
        <button className={panelPrimaryButton}>
          <Plus />
          Add skill
        </button>
      }
      newFolderLabel="New folder"
      onNewFolder={() => console.info('[Playground] onNewFolder')}
    />
    <SegmentedBar className="p-0">
      <button className={segmentedButton}>Group by</button>
      <button className={segmentedButton}>Filter by</button>
      <button className={segmentedButton} disabled>
        Sort by
      </button>
    </SegmentedBar>
    <Tabs defaultValue="tools">
      <TabsList>
        <TabsTrigger value="tools">Tools</TabsTrigger>
        <TabsTrigger value="guide">Guide</TabsTrigger>
        <TabsTrigger value="history" disabled>
          History
        </TabsTrigger>
      </TabsList>
      <TabsContent value="tools">What this source can do.</TabsContent>
      <TabsContent value="guide">How an agent should use it.</TabsContent>
    </Tabs>
  </>
);

/**
 * Takes no props, and its button has no handler: it is there to show where an action goes, and
 * pressing it adds nothing.
 */
const EmptyList = () => (
  <Empty>
    <EmptyHeader>
      <EmptyMedia variant="icon">
        <Inbox />
      </EmptyMedia>
      <EmptyTitle>No skills yet</EmptyTitle>
      <EmptyDescription>A skill teaches your agents one way of working.</EmptyDescription>
    </EmptyHeader>
    <EmptyContent>
      <Button variant="outline">Add skill</Button>
    </EmptyContent>
  </Empty>
);

/**
 * The names under controls and variants are prop names, so renaming a prop of a component above
 * means renaming it here too. The scroll area needs its 30 lines to be higher than the fixed box,
 * or there would be nothing to scroll, and its tabIndex lets the keyboard reach it. The panels
 * need one size for each child, here 40 and 60 for two, and their handler returns the new sizes
 * under the name of the prop that holds them.
 */
export const entries = [
  entry(Buttons, {
    id: 'buttons',
    name: 'Buttons',
    category,
    description: 'Every variant in every size, and icon buttons.',
    controls: { disabled: false },
    variants: { Disabled: { disabled: true } },
  }),
  entry(Fields, {
    id: 'fields',
    name: 'Fields and switches',
    category,
    description: 'Input, SecretInput, Textarea, Label and Switch.',
    wrapper: Column,
    controls: { disabled: false, invalid: false },
    variants: { Disabled: { disabled: true }, Invalid: { invalid: true } },
  }),
  entry(Marks, {
    id: 'marks',
    name: 'Badges and avatars',
    category,
    description: 'Badges, keys, avatars and a line that fades out.',
    wrapper: Column,
    controls: { text: 'A line that is far too long for the room that it was given here' },
  }),
  entry(Bars, {
    id: 'bars',
    name: 'Bars and tabs',
    category,
    description: 'PanelActionBar, SegmentedBar and Tabs.',
    wrapper: Column,
  }),
  entry(EmptyList, {
    id: 'empty',
    name: 'Empty state',
    category,
    description: 'What a list shows before it holds anything.',
    layout: 'full',
  }),
  entry(AnimatedCollapsibleContent, {
    id: 'collapsible',
    name: 'Collapsible',
    category,
    description: 'A block that opens and shuts.',
    wrapper: Column,
    controls: { isOpen: true },
    sample: { className: 'bg-fill-2 rounded-md p-3', children: 'Status 429: the provider asks to wait a minute.' },
    variants: { Shut: { isOpen: false } },
  }),
  entry(ScrollArea, {
    id: 'scroll-area',
    name: 'Scroll area',
    category,
    description: 'Scrolls what is higher than its box, with a thin bar.',
    sample: {
      tabIndex: 0,
      className: 'ring-line h-48 w-64 rounded-md px-3 py-2 ring-1',
      children: Array.from({ length: 30 }, (_, index) => <p key={index}>Line {index + 1}</p>),
    },
  }),
  entry(ResizablePanelGroup, {
    id: 'resizable-panels',
    name: 'Resizable panels',
    category,
    description: 'Drag a line, or move it with the arrow keys.',
    wrapper: Box,
    controls: { direction: { options: ['horizontal', 'vertical'] }, withHandle: true },
    sample: {
      label: 'Resize',
      sizes: [40, 60],
      children: ['List', 'Details'].map((name) => (
        <p key={name} className="p-3">
          {name}
        </p>
      )),
    },
    events: { onSizesChange: (_, sizes) => ({ sizes }) },
    variants: { Vertical: { direction: 'vertical', withHandle: false } },
  }),
];
