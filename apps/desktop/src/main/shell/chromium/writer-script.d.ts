export default function followWriter(): () => boolean;
