# Takes PowerShell code apart without running it, for the judgement in commands/powershell.ts. The code comes in as UTF-8
# on standard input. The answer is one JSON object on standard output:
#   code    the code as it was read, for the caller to compare
#   errors  the messages of its syntax errors
#   nodes   every node of its syntax tree, each before its children:
#     type      the name of PowerShell's own class
#     text      the source
#     detail    one fact more, see below; mostly empty
#     elements  the name and the arguments of a command, or the target of a redirection
# Works in Windows PowerShell 5.1 and in PowerShell 7.

$ErrorActionPreference = 'Stop'

function ConvertTo-Node($ast) {
    $node = @{ type = $ast.GetType().Name; text = $ast.Extent.Text }
    $node.detail = [string]$(switch ($node.type) {
        'ScriptBlockAst' {
            # What it has besides plain code. Not every version knows all of these.
            $parts = 'UsingStatements', 'Attributes', 'ParamBlock', 'DynamicParamBlock', 'CleanBlock'
            ($parts | Where-Object { $ast.$_ }) -join ' '
        }
        'PipelineAst' { if ($ast.Background) { 'background' } }
        'PipelineChainAst' { if ($ast.Background) { 'background' } }
        'CommandAst' { $ast.InvocationOperator.ToString() }
        'CommandParameterAst' { $ast.ParameterName }
        'InvokeMemberExpressionAst' { $ast.Member.Value }
        'StringConstantExpressionAst' { $ast.Value }
    })
    switch ($node.type) {
        'CommandAst' { $node.elements = @(foreach ($element in $ast.CommandElements) { ConvertTo-Node $element }) }
        'FileRedirectionAst' { $node.elements = @(ConvertTo-Node $ast.Location) }
    }
    $node
}

$code = [System.IO.StreamReader]::new([Console]::OpenStandardInput()).ReadToEnd()
$answer = @{ code = $code; errors = @(); nodes = @() }

# These two load modules already while they are parsed.
if ($code -match '(^|[\r\n;{(>])[\s`]*(using|configuration)\b') {
    $answer.errors = @("'$($Matches[2])' is not supported in Explore mode")
}
else {
    $tokens = $null
    $syntaxErrors = $null
    $tree = [System.Management.Automation.Language.Parser]::ParseInput($code, [ref]$tokens, [ref]$syntaxErrors)
    $answer.errors = @(foreach ($syntaxError in $syntaxErrors) { $syntaxError.Message })
    $answer.nodes = @(foreach ($ast in $tree.FindAll({ $true }, $true)) { ConvertTo-Node $ast })
}

# As bytes: the console's own encoding is not UTF-8 on every machine.
$bytes = [System.Text.Encoding]::UTF8.GetBytes(($answer | ConvertTo-Json -Depth 9 -Compress))
$output = [Console]::OpenStandardOutput()
$output.Write($bytes, 0, $bytes.Length)
$output.Flush()
