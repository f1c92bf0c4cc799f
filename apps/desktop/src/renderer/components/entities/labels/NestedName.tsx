interface NestedNameProps {
  /** The names above it, each followed by " / ". */
  path?: string | false;
  name: string;
}

/** A long path gives way first: only the name tells the labels of one group apart. */
export function NestedName({ path, name }: NestedNameProps) {
  return (
    <span className="flex min-w-0">
      {path && <span className="text-faint min-w-0 truncate whitespace-pre">{path}</span>}
      <span className={path ? 'max-w-4/5 shrink-0 truncate' : 'truncate'}>{name}</span>
    </span>
  );
}
