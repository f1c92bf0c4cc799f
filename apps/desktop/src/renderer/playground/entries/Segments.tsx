/*
 * Draws one tab per entry of `labels`, in the object's order, and holds no choice of its own: the
 * caller must pass the value from `onChange` back in.
 */
import type { ReactNode } from 'react';
import { Tabs, TabsList, TabsTrigger } from '../../components/ui/display/tabs.tsx';

interface SegmentsProps<Value extends string> {
  labels: Record<Value, ReactNode>;
  value: Value;
  onChange: (value: Value) => void;
}

export const Segments = <Value extends string>({ labels, value, onChange }: SegmentsProps<Value>) => (
  <Tabs value={value} onValueChange={onChange}>
    <TabsList>
      {Object.entries<ReactNode>(labels).map(([key, label]) => (
        <TabsTrigger key={key} value={key}>
          {label}
        </TabsTrigger>
      ))}
    </TabsList>
  </Tabs>
);
