import { readWorkbook, type Sheet } from './workbook.ts';

const port = globalThis as unknown as {
  onmessage: (event: MessageEvent<Parameters<typeof readWorkbook>>) => void;
  postMessage: (sheets: Sheet[]) => void;
};
port.onmessage = ({ data }) => port.postMessage(readWorkbook(...data));
