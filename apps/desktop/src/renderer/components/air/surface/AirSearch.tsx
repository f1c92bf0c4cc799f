export const AirSearch = (_props: { open: boolean; onClose: () => void }) => null;
