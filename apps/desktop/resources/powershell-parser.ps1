# Prints the syntax tree of a command as JSON, without running any of it.
param([string]$Command)

$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false

# ConvertTo-Json turns what lies deeper than it was told into plain text, and a command in there would be overlooked.
$MaxDepth = 40
$Ignored = 'Parent', 'Extent', 'Type', 'Text'

function ConvertTo-Value($Value, [int]$Depth) {
    if ($null -eq $Value) { return $null }
    if ($Value -is [System.Management.Automation.Language.Ast]) { return ConvertTo-Node $Value $Depth }
    if ($Value -is [System.Management.Automation.VariablePath]) { return $Value.UserPath }
    if ($Value -is [string] -or $Value -is [bool]) { return $Value }
    if ($Value -is [enum]) { return $Value.ToString() }
    # The clauses of a condition and the pairs of a table come as tuples of nodes.
    if ($Value.GetType().Name -like 'Tuple*') {
        return , @((ConvertTo-Value $Value.Item1 $Depth), (ConvertTo-Value $Value.Item2 $Depth))
    }
    if ($Value -is [System.Collections.IEnumerable]) {
        $Items = New-Object System.Collections.ArrayList
        foreach ($Item in $Value) { [void]$Items.Add((ConvertTo-Value $Item $Depth)) }
        return , $Items.ToArray()
    }
    return $null
}

function ConvertTo-Node($Ast, [int]$Depth) {
    if ($Depth -gt $MaxDepth) { throw 'The command is nested too deeply' }
    $Node = [ordered]@{ Type = $Ast.GetType().Name; Text = $Ast.Extent.Text }
    foreach ($Property in $Ast.PSObject.Properties) {
        if ($Ignored -contains $Property.Name) { continue }
        $Value = ConvertTo-Value $Property.Value ($Depth + 1)
        if ($null -ne $Value) { $Node[$Property.Name] = $Value }
    }
    return $Node
}

try {
    $Tokens = $null
    $Errors = $null
    $Ast = [System.Management.Automation.Language.Parser]::ParseInput($Command, [ref]$Tokens, [ref]$Errors)
    $Result = [ordered]@{
        success     = $true
        ast         = ConvertTo-Node $Ast 0
        parseErrors = @($Errors | ForEach-Object { [ordered]@{ Message = $_.Message } })
    }
} catch {
    $Result = [ordered]@{ success = $false; error = $_.Exception.Message }
}

$Result | ConvertTo-Json -Depth 100 -Compress
