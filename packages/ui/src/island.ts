export * from './island/Island.tsx';
export * from './island/IslandFollowUpContentView.tsx';
export * from './island/use-island-navigation.ts';
